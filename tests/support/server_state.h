#pragma once

#include "mcp/dispatcher.h"
#include "state/server_state.h"
#include "support/space.h"

namespace tavro::test {

// Those of a server that may reach the test's peers on this machine, and does not wait long before it tries again.
inline Settings peer_settings() {
    Settings settings;
    settings.local_addresses = net::LocalAddresses::allowed;
    settings.connectors.first_delay = std::chrono::milliseconds(1);
    return settings;
}

// What the requests of a running server share, over a data folder of its own.
struct StateInFolder {
    explicit StateInFolder(Settings settings) : state(in_folder(std::move(settings)), kMasterKey) {}

    TempFolder folder;
    ServerState state;
    operator ServerState&() { return state; }

  private:
    Settings in_folder(Settings settings) const {
        settings.data_dir = folder.path();
        return settings;
    }
};

// A server without a listener. Somebody calls its tools, in its default workspace unless another is named.
struct Server : StateInFolder, Workspace {
    explicit Server(Settings settings = Settings())
        : StateInFolder(std::move(settings)), Workspace(state.registry.default_store()) {}

    Settings& settings = state.settings;
    const ToolDispatcher dispatcher{state};
    std::string workspace = "default", caller = "ana@example.com", client = "unknown";

    ToolOutcome ask(const std::string& person, const std::string& tool, const Json& arguments) const {
        return dispatcher.run({.workspace = workspace, .identity = person, .client = client}, tool, arguments);
    }
    // The tool's answer; its refusal as a text.
    Json call(const std::string& tool, const Json& arguments = Json::object()) const {
        const auto outcome = ask(caller, tool, arguments);
        return outcome.refusal ? Json(*outcome.refusal) : outcome.answer;
    }
    // Sends what is due in the workspace's outbox.
    void send_changes() {
        state.outbox_sender.tick(store);
        state.outbox_sender.finish();
    }
    // The answer or the refusal as a text.
    std::string told(const std::string& tool, std::string_view arguments = "{}") const {
        return told_to(caller, tool, arguments);
    }
    std::string told_to(const std::string& person, const std::string& tool, std::string_view arguments) const {
        const auto outcome = ask(person, tool, parse_json(arguments).value());
        return outcome.refusal.value_or(json_text(outcome.answer));
    }
};

}  // namespace tavro::test
