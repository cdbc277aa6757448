#include "gtk/page_view.h"

#include <webkit2/webkit2.h>

#include "app/app.h"
#include "app/page_files.h"
#include "base/text.h"
#include "embedded/invoke_script.h"
#include "gtk/owned.h"

namespace tavro::desktop {

namespace {

constexpr const char* kScheme = "tavro";
constexpr const char* kPageAddress = "tavro://app/";
constexpr const char* kStorageKey = "storage";
constexpr const char* kPolicy = "default-src 'self'; connect-src 'none'; img-src 'self' data:";

bool is_own_address(const char* address) { return address && std::string_view(address).starts_with(kPageAddress); }

std::optional<PageFile> requested_file(WebKitURISchemeRequest* request) {
    if (!is_own_address(webkit_uri_scheme_request_get_uri(request))) return std::nullopt;
    const std::string_view path = webkit_uri_scheme_request_get_path(request);
    return find_page_file(path == "/" ? "/index.html" : path);
}

void serve_page_file(WebKitURISchemeRequest* request, gpointer) {
    const auto found = requested_file(request);
    const auto file = found.value_or(PageFile{"text/plain", "not found"});
    const std::string content_type(file.content_type);
    const auto size = static_cast<gssize>(file.bytes.size());
    const Owned<GInputStream> body(g_memory_input_stream_new_from_data(file.bytes.data(), size, nullptr));
    const Owned<WebKitURISchemeResponse> response(webkit_uri_scheme_response_new(body.get(), size));
    webkit_uri_scheme_response_set_status(response.get(), found ? 200 : 404, nullptr);
    webkit_uri_scheme_response_set_content_type(response.get(), content_type.c_str());
    SoupMessageHeaders* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    soup_message_headers_append(headers, "Content-Type", content_type.c_str());
    soup_message_headers_append(headers, "Content-Security-Policy", kPolicy);
    webkit_uri_scheme_response_set_http_headers(response.get(), headers);
    webkit_uri_scheme_request_finish_with_response(request, response.get());
}

Owned<WebKitWebContext> new_context(const std::filesystem::path& folder) {
    const Owned<WebKitWebsiteDataManager> storage(webkit_website_data_manager_new(
        "base-data-directory", folder.c_str(), "base-cache-directory", (folder / "cache").c_str(), nullptr));
    Owned<WebKitWebContext> context(webkit_web_context_new_with_website_data_manager(storage.get()));
    // With any other model WebKit keeps a web process in reserve.
    webkit_web_context_set_cache_model(context.get(), WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);
    webkit_web_context_register_uri_scheme(context.get(), kScheme, serve_page_file, nullptr, nullptr);
    WebKitSecurityManager* security = webkit_web_context_get_security_manager(context.get());
    webkit_security_manager_register_uri_scheme_as_secure(security, kScheme);
    webkit_security_manager_register_uri_scheme_as_cors_enabled(security, kScheme);
    return context;
}

std::string text_at(JSCValue* list, guint index) {
    const Owned<JSCValue> item(jsc_value_object_get_property_at_index(list, index));
    const std::unique_ptr<char, decltype(&g_free)> text(jsc_value_to_string(item.get()), g_free);
    return text ? text.get() : "";
}

// WebKit's objects may be used and released on the main thread only. So a call travels through the pool as these plain
// pointers, each with a reference that `answer` gives back.
struct OpenCall {
    JSCContext* context;
    WebKitScriptMessageReply* promise;

    void answer(const Reply& reply) const {
        if (reply.ok) {
            const Owned<JSCValue> text(jsc_value_new_string(context, reply.text.c_str()));
            webkit_script_message_reply_return_value(promise, text.get());
        } else {
            webkit_script_message_reply_return_error_message(promise, clean_utf8(reply.text).c_str());
        }
        webkit_script_message_reply_unref(promise);
        g_object_unref(context);
    }
};

// Deletes the files of the page's local storage, gives back a reference to `storage`, and calls `then`.
void erase_local_storage(WebKitWebsiteDataManager* storage, std::function<void()> then) {
    const auto erased = [](GObject* source, GAsyncResult*, gpointer data) {
        const std::unique_ptr<std::function<void()>> next(static_cast<std::function<void()>*>(data));
        g_object_unref(source);
        (*next)();
    };
    webkit_website_data_manager_clear(storage, WEBKIT_WEBSITE_DATA_LOCAL_STORAGE, 0, nullptr, erased,
                                      new std::function(std::move(then)));
}

// The page keeps the names of unprotected data in its local storage, and what it removes there stays readable in
// WebKit's write-ahead log. So the files go before the page hears that the data is protected.
void protect_and_erase(App& app, std::string arguments, OpenCall call, WebKitWebsiteDataManager* storage) {
    g_object_ref(storage);
    app.invoke("protect_enable", std::move(arguments), [&app, call, storage](Reply reply) {
        app.shell.post([call, storage, reply = std::move(reply)] {
            if (reply.ok) return erase_local_storage(storage, [call, reply] { call.answer(reply); });
            g_object_unref(storage);
            call.answer(reply);
        });
    });
}

// The message is what invoke.js sends: the command's name and the JSON text of its arguments.
gboolean on_command(WebKitUserContentManager* channel, JSCValue* message, WebKitScriptMessageReply* promise, App* app) {
    if (!jsc_value_is_array(message)) {
        webkit_script_message_reply_return_error_message(promise, "a call is a name and its arguments");
        return TRUE;
    }
    const OpenCall call{g_object_ref(jsc_value_get_context(message)), webkit_script_message_reply_ref(promise)};
    auto name = text_at(message, 0);
    if (name == "protect_enable") {
        auto* storage = WEBKIT_WEBSITE_DATA_MANAGER(g_object_get_data(G_OBJECT(channel), kStorageKey));
        protect_and_erase(*app, text_at(message, 1), call, storage);
        return TRUE;
    }
    app->invoke(std::move(name), text_at(message, 1), [app, call](Reply reply) {
        app->shell.post([call, reply = std::move(reply)] { call.answer(reply); });
    });
    return TRUE;
}

Owned<WebKitUserContentManager> new_command_channel(App& app, WebKitWebsiteDataManager* storage) {
    Owned<WebKitUserContentManager> channel(webkit_user_content_manager_new());
    g_object_set_data(G_OBJECT(channel.get()), kStorageKey, storage);
    g_signal_connect(channel.get(), "script-message-with-reply-received::tavro", G_CALLBACK(on_command), &app);
    webkit_user_content_manager_register_script_message_handler_with_reply(channel.get(), "tavro", nullptr);
    WebKitUserScript* script =
        webkit_user_script_new(std::string(embedded::invoke_script).c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                               WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr);
    webkit_user_content_manager_add_script(channel.get(), script);
    webkit_user_script_unref(script);
    return channel;
}

bool stays_on_page(WebKitPolicyDecision* decision) {
    auto* action = webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    return is_own_address(webkit_uri_request_get_uri(webkit_navigation_action_get_request(action)));
}

// False leaves the decision to WebKit, which follows the link.
gboolean refuse_leaving(WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type, gpointer) {
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return FALSE;
    if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && stays_on_page(decision)) return FALSE;
    webkit_policy_decision_ignore(decision);
    return TRUE;
}

void pass_on_answer(GtkDialog* question, int response, WebKitScriptDialog* dialog) {
    webkit_script_dialog_confirm_set_confirmed(dialog, response == GTK_RESPONSE_OK);
    webkit_script_dialog_close(dialog);
    webkit_script_dialog_unref(dialog);
    gtk_widget_destroy(GTK_WIDGET(question));
}

// WebKit's own dialog has the page's address for a title. False leaves every other kind of dialog to it.
gboolean ask_person(WebKitWebView* view, WebKitScriptDialog* dialog, gpointer) {
    if (webkit_script_dialog_get_dialog_type(dialog) != WEBKIT_SCRIPT_DIALOG_CONFIRM) return FALSE;
    auto* window = GTK_WINDOW(gtk_widget_get_toplevel(GTK_WIDGET(view)));
    GtkWidget* question = gtk_message_dialog_new(window, GTK_DIALOG_MODAL, GTK_MESSAGE_QUESTION, GTK_BUTTONS_OK_CANCEL,
                                                 "%s", webkit_script_dialog_get_message(dialog));
    g_signal_connect(question, "response", G_CALLBACK(pass_on_answer), webkit_script_dialog_ref(dialog));
    gtk_widget_show(question);
    return TRUE;
}

// A page whose process ended would stay on the screen as a picture that answers no click.
void load_again(WebKitWebView* view, WebKitWebProcessTerminationReason, gpointer) {
    webkit_web_view_load_uri(view, kPageAddress);
}

}  // namespace

GtkWidget* new_page_view(App& app) {
    const auto context = new_context(std::filesystem::absolute(app.paths.root / "window"));
    const auto channel = new_command_channel(app, webkit_web_context_get_website_data_manager(context.get()));
    auto* view = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context.get(),
                                              "user-content-manager", channel.get(), nullptr));
    WebKitSettings* settings = webkit_web_view_get_settings(view);
    // The page is text and forms. Drawn through OpenGL, it takes twice the memory.
    webkit_settings_set_hardware_acceleration_policy(settings, WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    // Without this, navigator.clipboard.writeText is refused even on a click.
    webkit_settings_set_javascript_can_access_clipboard(settings, TRUE);
    g_signal_connect(view, "decide-policy", G_CALLBACK(refuse_leaving), nullptr);
    g_signal_connect(view, "script-dialog", G_CALLBACK(ask_person), nullptr);
    g_signal_connect(view, "web-process-terminated", G_CALLBACK(load_again), nullptr);
    webkit_web_view_load_uri(view, kPageAddress);
    return GTK_WIDGET(view);
}

}  // namespace tavro::desktop
