#include <gmock/gmock.h>

#include "base/cancel.h"
#include "base/text.h"
#include "support/peer.h"
#include "support/programs.h"
#include "support/server.h"

namespace tavro::test {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

// What `make run` does after its build, for a new user with an empty home folder.
class RunScript : public testing::Test {
  protected:
    RunScript() {
        fs::create_directories(home.path() / "tools");
        fs::create_directories(home.path() / "build");
        fs::copy_file(source_file("tools/run"), home.path() / "tools/run");
        fs::create_symlink(built_file("tavro-core"), home.path() / "build/tavro-core");
    }

    Child start() {
        write_file(log, "");
        return Child({.arguments = {"bash", home.path() / "tools/run"}, .environment = environment(), .log = log});
    }

    // The script's output once it has shown its example request, or has ended.
    std::string output_of(Child& script) {
        const auto deadline = deadline_after(30s);
        while (read_file(log).find("curl") == std::string::npos && std::chrono::steady_clock::now() < deadline)
            if (script.wait_for(10ms)) break;
        return read_file(log);
    }

    std::string refusal() {
        auto script = start();
        const auto output = output_of(script);
        EXPECT_NE(script.wait_for(30s).value_or(0), 0) << output;
        EXPECT_THAT(output, Not(HasSubstr("serves on")));
        return output;
    }

    // Runs the first `curl` command that the text shows, and gives what it prints.
    std::string run_example(std::string text) {
        text = replace_all(replace_all(text, "\\\n", ""), ":10000/", ":" + std::to_string(port) + "/");
        const auto begin = text.find("curl -s");
        const auto command = text.substr(begin, text.find('\n', begin) - begin);
        return Child({.arguments = {"bash", "-c", command}, .environment = environment(), .pipe_output = true})
            .exchange("");
    }

    Environment environment() const {
        return {{"PATH", "/usr/bin:/bin"}, {"HOME", home.path()}, {"CORE_PORT", std::to_string(port)}};
    }

    TempFolder home;
    const fs::path log = home.path() / "output.log";
    const fs::path secrets = home.path() / ".config/tavro";
    int port = free_port();
};

TEST_F(RunScript, ServesItsOwnExampleAndTheAdministratorsOfTheReadme) {
    auto script = start();
    EXPECT_THAT(run_example(output_of(script)), HasSubstr(R"("result":{"content")"));

    const auto readme = read_file(source_file("README.md"));
    EXPECT_THAT(run_example(readme.substr(readme.find("## People"))), HasSubstr(R"("rights":["read","write"])"));
    for (const auto* name : {"master.key", "service.token", "admin.token"})
        EXPECT_EQ(fs::status(secrets / name).permissions(), fs::perms::owner_read | fs::perms::owner_write) << name;
}

TEST_F(RunScript, ShowsTheWayIntoTheConsoleWithoutTheToken) {
    auto script = start();
    const auto output = output_of(script);
    EXPECT_THAT(output, HasSubstr("http://127.0.0.1:" + std::to_string(port) + "/console\n"));
    EXPECT_THAT(output, HasSubstr((secrets / "admin.token").string()));
    EXPECT_THAT(output, Not(HasSubstr(read_file(secrets / "admin.token"))));
}

TEST_F(RunScript, MakesNoNewKeyBesideExistingData) {
    auto first = start();
    ASSERT_THAT(output_of(first), HasSubstr("serves on"));
    first.terminate();
    ASSERT_EQ(first.wait(), 0);

    const auto key = read_file(secrets / "master.key");
    fs::remove(secrets / "master.key");
    EXPECT_THAT(refusal(), HasSubstr((secrets / "master.key").string() + " is missing"));
    EXPECT_FALSE(fs::exists(secrets / "master.key"));

    write_file(secrets / "master.key", std::string(64, '0'));
    refusal();

    write_file(secrets / "master.key", key);
    auto again = start();
    EXPECT_THAT(output_of(again), HasSubstr("serves on"));
}

TEST_F(RunScript, HandsACommandTheKeyAndTheDataOfTheRunningServer) {
    const auto export_space = [&] {
        const auto command = "cd ~/tools && bash run export-space here.export 2>&1";
        return Child({.arguments = {"bash", "-c", command}, .environment = environment(), .pipe_output = true})
            .exchange("");
    };
    EXPECT_THAT(export_space(), testing::StartsWith("no workspace 'default' in "));
    EXPECT_FALSE(fs::exists(secrets));

    auto server = start();
    ASSERT_THAT(output_of(server), HasSubstr("serves on"));
    EXPECT_THAT(export_space(), testing::StartsWith("exported: here.export\n"));
    EXPECT_TRUE(fs::exists(home.path() / "tools/here.export"));
}

TEST_F(RunScript, NamesAPortThatIsTaken) {
    const Peer other_program;
    port = other_program.port();
    EXPECT_THAT(refusal(), testing::AllOf(HasSubstr(std::to_string(port)), HasSubstr("CORE_PORT")));
}

}  // namespace
}  // namespace tavro::test
