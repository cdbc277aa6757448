#include "runs/provider_binding.h"

#include <fmt/format.h>

#include "provider/provider_call.h"
#include "runs/run_reports.h"

namespace tavro {

namespace {

Json request_part(std::string_view name, const std::string& text) {
    auto value = parse_json(text);
    if (!value) throw Error(fmt::format("the {} of the request nests too deeply", name));
    return std::move(*value);
}

// The sandbox fills `data` from `json`.
Json script_answer(ProviderAnswer answer) {
    if (answer.canned) {
        return {{"status", answer.status},        {"headers", Json::object()}, {"text", ""},
                {"json", std::move(answer.json)}, {"data", nullptr},           {"format", nullptr}};
    }
    const auto& announced = answer.announced;
    return {{"status", answer.status},
            {"headers",
             {{"content-type", answer.content_type},
              {"link", answer.link},
              {"retry_after", announced.retry_after_s ? Json(*announced.retry_after_s) : Json()}}},
            {"text", std::move(answer.text)},
            {"json", std::move(answer.json)},
            {"data", nullptr},
            {"format", nullptr},
            {"retries", answer.retries},
            {"rate_limit", rate_limit_json(announced.limit, announced.remaining, announced.reset_in_s)}};
}

}  // namespace

sandbox::SandboxOptions provider_options(ProviderCallContext& context) {
    const auto http = [&context](const sandbox::HttpRequest& request) {
        return json_text(
            script_answer(provider_call(context, request.method, request.path, request_part("query", request.query),
                                        request_part("body", request.body))));
    };
    return {.connection = context.snapshot.connection,
            .http = http,
            .text = [&context](const std::string& text) { return redaction_values(context, text); },
            .cancel = context.cancel};
}

}  // namespace tavro
