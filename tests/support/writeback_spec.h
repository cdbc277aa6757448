#pragma once

#include "support/connector_spec.h"

namespace tavro::test {

// A handler that makes one call, throws unless it is answered 2xx, and emits the answer.
inline std::string handler_code(const std::string& call) {
    return "function run(ctx) { const answer = ctx.http." + call +
           "; if (answer.status < 200 || answer.status > 299)"
           " throw new Error(answer.error || `HTTP ${answer.status} ${answer.text}`); ctx.emit(answer.json); }";
}
inline std::string fetch_code() { return handler_code("get('/current/' + ctx.write.id)"); }

// The stream "items" with the columns id, name, size and open. It reads GET /items, and sends all of `ctx.write` to
// POST /new and PATCH /items/<id>, as fast as it can. `changes` is merged into it.
inline Json writeback_stream_spec(const Json& changes = Json::object()) {
    Json stream = stream_spec("items", R"({"mapping":{"size":"size","open":"open"},
        "types":{"size":"integer","open":"boolean"},
        "write":{"idempotency":{"header":"Idempotency-Key"},"rate_per_minute":1000000}})");
    stream["write"]["create"] = handler_code("post('/new', ctx.write)");
    stream["write"]["update"] = handler_code("patch('/items/' + ctx.write.id, ctx.write)");
    merge(stream, changes);
    return stream;
}

}  // namespace tavro::test
