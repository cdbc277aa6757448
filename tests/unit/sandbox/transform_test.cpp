#include "sandbox/transform.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <stdexcept>
#include <thread>

namespace tavro::sandbox {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// What a call gave, as one text: "null", the number, the text in quotes, or "error: ...".
std::string shown(Transform& transform, std::string_view value, std::span<const std::int64_t> arguments = {}) {
    try {
        const auto result = transform(value, arguments);
        if (std::holds_alternative<double>(result)) return std::to_string(std::get<double>(result));
        return std::holds_alternative<std::string>(result) ? "'" + std::get<std::string>(result) + "'" : "null";
    } catch (const ScriptError& error) {
        return std::string("error: ") + error.what();
    }
}

std::string shown(std::string_view code, std::string_view value = "Meier") {
    try {
        Transform transform(code);
        return shown(transform, value);
    } catch (const ScriptError& error) {
        return std::string("refused: ") + error.what();
    }
}

TEST(Transform, GivesTextsNumbersAndNothing) {
    EXPECT_EQ(shown("function transform(v) { return v[0].toUpperCase() + '.' }", "özil"), "'Ö.'");
    EXPECT_EQ(shown("const transform = v => v.length"), "5.000000");
    EXPECT_EQ(shown("function transform(v) { return null }"), "null");
    EXPECT_EQ(shown("function transform(v) { }"), "null");
    EXPECT_EQ(shown("function transform(v) { return Number(v) }"), "null");
    EXPECT_EQ(shown("const transform = JSON.parse", "10.50"), "10.500000");
    EXPECT_EQ(shown("const transform = JSON.parse", "1e999"), "null");
    EXPECT_EQ(shown("const transform = JSON.parse", "9007199254740993"), "'9007199254740993'");
    EXPECT_EQ(shown("function transform(v) { return '😀'[0] }"), "'\uFFFD'");
    EXPECT_EQ(shown("function transform(v) { return v.length }", std::string_view("a\0b", 3)), "3.000000");
    EXPECT_EQ(shown("function transform(v) { return [v] }"), "error: transform must return a text, a number or null");

    Transform keep("function transform(value, from, to) { return value.slice(from, to) }");
    EXPECT_EQ(shown(keep, "abcdef", std::array<std::int64_t, 2>{1, 3}), "'bc'");
}

TEST(Transform, TellsWhatIsWrongWithTheCode) {
    EXPECT_EQ(shown("function transform(v) {\n\n  return v.a.b }"),
              "error: cannot read property 'b' of undefined (line 3)");
    EXPECT_EQ(shown("function transform(v) { throw null }"), "error: the code threw null");
    EXPECT_EQ(shown("function mask(v) { return v }"), "error: the code defines no function transform(value)");
    EXPECT_THAT(shown("\nfunction transform(v { }"), HasSubstr("(line 2)"));
    // Neither may the code end the function that is put around it.
    EXPECT_THAT(shown("}); globalThis.x = 1; (function () { function transform() { return 1 }"), HasSubstr("refused"));
}

TEST(Transform, StopsAtItsLimitsAndGoesOn) {
    const std::string too_long = "error: the code took more than 0.05 s of computing time";
    const std::string too_big = "error: the code used more than 32 MB of memory";
    const std::pair<const char*, std::string> cases[] = {
        {"while (true);", too_long},
        {"try { while (true); } catch { return 'caught' } finally { return 'finally' }", too_long},
        {"/^(a+)+$/.test('a'.repeat(50) + 'b')", too_long},
        {"return 'a'.repeat(4e6).indexOf('a'.repeat(2e6) + 'b')", too_long},
        {"return 'a'.repeat(4e6).replaceAll('a'.repeat(2e6) + 'b', '')", too_long},
        {"return '\\u0301\\u0316'.repeat(1e6).normalize()", too_long},
        {"Array.prototype.reverse.call({length: 2 ** 53 - 1})", too_long},
        {"new Array(2 ** 32 - 1).sort()", too_long},
        {"throw { get message() { while (true); } }", too_long},
        {"return 'x'.repeat(1e9)", too_big},
        {"const again = () => again() + 1; return again()", "error: Maximum call stack size exceeded (line 1)"},
    };
    for (const auto& [body, expected] : cases) {
        Transform transform("function transform(v) { if (v === 'good') return v; " + std::string(body) + " }");
        EXPECT_EQ(shown(transform, "bad"), expected) << body;
        EXPECT_EQ(shown(transform, "good"), "'good'") << body;
    }
}

TEST(Transform, StopsWhileItCompiles) {
    std::string letters;
    for (int i = 0; i < 150'000; ++i) letters += "\\p{L}";
    EXPECT_EQ(shown("/" + letters + "/u"), "refused: the code used more than 32 MB of memory");
    EXPECT_EQ(shown("/[" + letters + "]/iu"), "refused: the code took more than 1 s of computing time");
}

TEST(Transform, EndsWhenItIsCancelled) {
    std::stop_source cancel;
    Transform endless("function transform() { while (true); }", {.time_limit = 1h, .cancel = cancel.get_token()});
    const std::jthread person([&] { cancel.request_stop(); });
    EXPECT_EQ(shown(endless, ""), "error: cancelled");
}

TEST(Transform, KeepsNothingFromOneCallToTheNext) {
    // Each tries to count its calls, or to leave the value behind.
    const char* bodies[] = {
        "return ++top",
        "undeclared = (typeof undeclared === 'undefined' ? 0 : undeclared) + 1; return undeclared",
        "globalThis.n = (globalThis.n || 0) + 1; return globalThis.n",
        "const seen = String.prototype.seen; try { String.prototype.seen = value } catch {} return seen",
        "const t = transform; t.n = (t.n || 0) + 1; return t.n",
        "const s = (x => x)`a`; s.n = (s.n || 0) + 1; return s.n",
        "const r = () => /a/g; const f = r(); f.test('aa'); return f.lastIndex",
        "const p = Object.getPrototypeOf(function* () {}); p.n = (p.n || 0) + 1; return p.n",
        "const p = Object.getPrototypeOf(Object.getPrototypeOf(async function* () {}.prototype)); p.n = (p.n || 0) + "
        "1; "
        "return p.n",
        "const p = Object.getPrototypeOf('a'.matchAll(/a/g)); p.n = (p.n || 0) + 1; return p.n",
        "const p = Object.getPrototypeOf([].values().map(x => x)); p.n = (p.n || 0) + 1; return p.n",
        "const old = Error.stackTraceLimit; Error.stackTraceLimit = value; return old",
        "const old = Error.prepareStackTrace; Error.prepareStackTrace = () => value; return old",
        "Promise.resolve().then(() => { top = 7 }); return top",
    };
    for (const std::string body : bodies) {
        Transform transform("let top = 0; function transform(value) { " + body + " }");
        const auto first = shown(transform, "one");
        EXPECT_EQ(shown(transform, "two"), first) << body;
        EXPECT_EQ(shown(transform, "three"), first) << body;
    }
}

// A setter could keep a value inside the engine, where nothing is frozen. These write to the object they are called on.
TEST(Transform, ReachesOnlyFrozenObjectsAndHarmlessSetters) {
    EXPECT_EQ(shown(R"(
        function transform() {
            const unnamed = [function* () {}, async () => {}, async function* () {}, [].values().map(x => x)];
            const found = new Set(), seen = new Set(), open = [globalThis, ...unnamed.map(Object.getPrototypeOf)];
            for (const object of open) {
                if (Object(object) !== object || seen.has(object)) continue;
                seen.add(object);
                if (!Object.isFrozen(object)) found.add('not frozen: ' + String(object));
                for (const key of Reflect.ownKeys(object)) {
                    const member = Object.getOwnPropertyDescriptor(object, key);
                    if (member.set) found.add(String(key));
                    open.push(member.value, member.get, member.set);
                }
                open.push(Object.getPrototypeOf(object));
            }
            return seen.size > 500 ? [...found].sort().join() : 'too few objects';
        })"),
              "'Symbol(Symbol.toStringTag),__proto__,arguments,caller,constructor,stack'");
}

TEST(Transform, HasNoClockNoChanceAndNoCompiler) {
    EXPECT_EQ(
        shown("function transform() { return [typeof Date, typeof Math.random, typeof performance, typeof WeakRef, "
              "typeof hmac].join() }"),
        "'undefined,undefined,undefined,undefined,undefined'");
    for (const std::string compiled :
         {"eval('1')", "(0, eval)('1')", "Function('return 1')()", "(() => 1).constructor('return 1')()",
          "(async () => 1).constructor('1')()", "(function* () {}).constructor('1')()",
          "(async function* () {}).constructor('1')()"}) {
        EXPECT_THAT(shown("function transform() { return " + compiled + " }"), HasSubstr("eval is not supported"))
            << compiled;
    }
}

TEST(Transform, OffersTheKeyedHashWhereTheHostGivesIt) {
    const std::string code = "function transform(v) { return hmac(v.trim()).slice(0, 6) }";
    Transform keyed(code, {.hmac = [](std::string_view text) { return "<" + std::string(text) + ">"; }});
    EXPECT_EQ(shown(keyed, " Zoë "), "'<Zoë>'");
    Transform failing(code, {.hmac = [](std::string_view) -> std::string { throw std::runtime_error("no key"); }});
    EXPECT_EQ(shown(failing, "a"), "error: no key (line 1)");
    EXPECT_EQ(shown(code), "error: hmac is not defined (line 1)");
}

}  // namespace
}  // namespace tavro::sandbox
