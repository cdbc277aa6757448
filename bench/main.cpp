// Measures the server, mostly from outside, and prints a table. `tavro-bench WORD` measures one subject.

#include <fmt/format.h>

#include <exception>
#include <string_view>

namespace tavro::bench {

// Runs one subject or all of them, chosen by the first word on the command line. The table pairs
// each word with a function, and measure walks it in order, printing a heading before it calls
// each match. When no word matches, main lists the known words on the error stream and returns 2.
// An exception from a subject ends the whole run with 1, so the subjects after it are not
// measured.
void measure_agents();
void measure_builder();
void measure_client();
void measure_companions();
void measure_definitions();
void measure_desktop();
void measure_desktop_program();
void measure_grown();
void measure_growth();
void measure_imports();
void measure_long_writes();
void measure_masks();
void measure_look_ups();
void measure_meaning();
void measure_neighbours();
void measure_overviews();
void measure_packages();
void measure_policies();
void measure_providers();
void measure_questions();
void measure_relay();
void measure_remote_servers();
void measure_runs();
void measure_sandbox();
void measure_server();
void measure_sizes();
void measure_store();
void measure_trade();
void measure_transfer();
void measure_waits();
void measure_window();
void measure_writeback();

namespace {

// One row of the table. The word is a view of a literal and the measure a plain function pointer,
// so the table can be constexpr.
struct Subject {
    std::string_view word;
    void (*measure)();
};

// clang-format off
constexpr Subject kSubjects[] = {
    {"server", measure_server},
    {"client", measure_client},
    {"waits", measure_waits},
    {"store", measure_store},
    {"long-writes", measure_long_writes},
    {"agents", measure_agents},
    {"relay", measure_relay},
    {"growth", measure_growth},
    {"grown", measure_grown},
    {"sizes", measure_sizes},
    {"imports", measure_imports},
    {"questions", measure_questions},
    {"overviews", measure_overviews},
    {"trade", measure_trade},
    {"transfer", measure_transfer},
    {"writeback", measure_writeback},
    {"neighbours", measure_neighbours},
    {"policies", measure_policies},
    {"look-ups", measure_look_ups},
    {"masks", measure_masks},
    {"sandbox", measure_sandbox},
    {"meaning", measure_meaning},
    {"definitions", measure_definitions},
    {"desktop", measure_desktop},
    {"desktop-program", measure_desktop_program},
    {"providers", measure_providers},
    {"companions", measure_companions},
    {"runs", measure_runs},
    {"remote", measure_remote_servers},
    {"builder", measure_builder},
    {"packages", measure_packages},
    {"window", measure_window},
};
// clang-format on

// An empty word stands for all subjects. False when the word names none.
bool measure(std::string_view word) {
    bool found = false;
    for (const auto& subject : kSubjects) {
        // Words are compared whole: "grow" finds neither "growth" nor "grown".
        if (!word.empty() && word != subject.word) continue;
        found = true;
        // The heading is printed before the subject runs, so it stands there even if the subject
        // throws. Its columns of 52 and 12 characters line up with the rows that subjects print
        // themselves.
        fmt::print("\n{:<52} {:>12} {:>12} {:>12}\n", subject.word, "per second", "median ms", "99 % ms");
        subject.measure();
    }
    return found;
}

}  // namespace

}  // namespace tavro::bench

// Without an argument the word is empty, which runs everything. Arguments after the first are
// ignored.
int main(int argc, char** argv) try {
    if (tavro::bench::measure(argc > 1 ? argv[1] : "")) return 0;
    fmt::print(stderr, "The subjects are:\n");
    for (const auto& subject : tavro::bench::kSubjects) fmt::print(stderr, "  {}\n", subject.word);
    return 2;
} catch (const std::exception& error) {
    fmt::print(stderr, "{}\n", error.what());
    return 1;
}
