#include "imports/files.h"

#include <fmt/format.h>

#include <chrono>

#include "base/crypto.h"
#include "base/text.h"
#include "net/http.h"

namespace tavro {

namespace {

constexpr std::size_t kMostTextBytes = 200'000;
constexpr std::size_t kMegabyte = 1024 * 1024;
constexpr std::size_t kMostFileBytes = 25 * kMegabyte;
constexpr std::size_t kNameCharacters = 120;
constexpr int kLinkMinutes = 30;
constexpr std::size_t kTokenBytes = 24;
constexpr std::string_view kIdStart = "f_";
constexpr std::size_t kIdDigits = 12;

std::string clean_name(std::string_view name) {
    const auto kept = replace_symbols(name, "", "._- ");
    const auto cleaned = trim(first_chars(kept, kNameCharacters));
    return cleaned.empty() ? "file" : std::string(cleaned);
}

// Whoever names a file by its id must not get another one that bears this id as its name.
void refuse_id_as_name(std::string_view name) {
    if (!name.starts_with(kIdStart) || name.size() != kIdStart.size() + kIdDigits) return;
    if (name.find_first_not_of("0123456789abcdef", kIdStart.size()) != name.npos) return;
    throw Error(
        fmt::format("a file cannot have the name '{}', which reads like the id of a file: choose another name", name));
}

struct NewFile {
    std::string id, name, digest;
    std::string_view bytes;
};

NewFile new_file(std::string_view name, std::string_view bytes) {
    if (bytes.empty()) throw Error("the file is empty");
    if (bytes.size() > kMostFileBytes) {
        throw Error(
            fmt::format("the file is {} MB: {} MB at most", bytes.size() / kMegabyte, kMostFileBytes / kMegabyte));
    }
    const std::chrono::nanoseconds now = std::chrono::system_clock::now().time_since_epoch();
    const auto cleaned = clean_name(name);
    refuse_id_as_name(cleaned);
    const auto seed = fmt::format("{}{}{}", cleaned, bytes.size(), now.count());
    return {.id = std::string(kIdStart) + hex(sha256(seed)).substr(0, kIdDigits),
            .name = cleaned,
            .digest = hex(sha256(bytes)),
            .bytes = bytes};
}

// Files are imported by their names too, where the newest counts. So nobody under an access policy takes the name of
// another file: its rows would come in with the rights of whoever imports them.
void refuse_taken_name(db::Connection& db, const Caller& sender, std::string_view name) {
    if (sender.policies().empty() || db.count("SELECT count(*) FROM _tavro_files WHERE name=?", name) == 0) return;
    throw Error(
        fmt::format("an access policy applies to you, and there is a file with the name '{}': choose another", name));
}

void save(db::Connection& db, const Caller& sender, const NewFile& file) {
    refuse_taken_name(db, sender, file.name);
    db.run("INSERT INTO _tavro_files(id,name,sha256,bytes) VALUES(?,?,?,?)", file.id, file.name, file.digest,
           file.bytes.size());
    // The bytes are bound as a text and cast, which saves copying them into a Blob.
    db.run("INSERT INTO _tavro_file_blobs(id,data) VALUES(?,CAST(? AS BLOB))", file.id, file.bytes);
}

Json stored(Store& store, std::string_view actor, const NewFile& file) {
    record_audit(store, actor, "file_put", "ok", file.name);
    return {{"file", file.id}, {"name", file.name}, {"bytes", file.bytes.size()}, {"sha256", file.digest}};
}

// Only the digest of a link's token is kept.
std::string token_hash(std::string_view token) { return hex(sha256(token)); }

[[noreturn]] void refuse_used_link() { throw Error("this upload link was already used: ask the agent for a new one"); }

// Who asked for the link, through their agent client: a file that comes by it is bound like one that they send.
Person link_owner(Store& store, std::string_view token) {
    std::string email, client;
    for (auto& link : store_reader(store)->query("SELECT person, used, client FROM _tavro_uploads "
                                                 "WHERE token_hash=? AND expires_at >= datetime('now')",
                                                 token_hash(token))) {
        if (link.integer(1) != 0) refuse_used_link();
        email = link.text(0);
        client = link.text(2);
    }
    if (email.empty()) throw Error("this upload link is unknown or expired: ask the agent for a new one");
    auto person = stored_person(store, email);
    person.client = client;
    return person;
}

}  // namespace

Json file_put(const Caller& caller, std::string_view name, std::string_view text) {
    if (text.size() > kMostTextBytes) {
        throw Error(
            "`text` is for small files (200 KB at most): use `file_upload_request` for larger files (the "
            "person drops the file; its content never goes through the model)");
    }
    const auto file = new_file(name, text);
    with_writer(caller.store, caller.person.email, [&](db::Connection& db) { save(db, caller, file); });
    return stored(caller.store, caller.person.email, file);
}

Json file_list(Store& store) {
    constexpr int kMostListed = 100;
    Json files = Json::array();
    auto db = store_reader(store);
    for (auto& row : db->query("SELECT id, name, bytes, uploaded_at FROM _tavro_files "
                               "ORDER BY uploaded_at DESC, rowid DESC LIMIT ?",
                               kMostListed)) {
        files.push_back(
            {{"file", row.json(0)}, {"name", row.json(1)}, {"bytes", row.json(2)}, {"uploaded_at", row.json(3)}});
    }
    Json answer = {{"files", std::move(files)}};
    if (const auto older = db->count("SELECT count(*) FROM _tavro_files") - kMostListed; older > 0)
        answer["more"] = fmt::format(
            "{} older files are not listed: `file_profile` and `import_run` also find them by their names", older);
    return answer;
}

Json file_upload_request(const Caller& caller, std::string_view name, std::string_view base_url) {
    const auto token = random_hex(kTokenBytes);
    with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        db.run("DELETE FROM _tavro_uploads WHERE expires_at < datetime('now')");
        db.run(
            "INSERT INTO _tavro_uploads(token_hash,person,client,name,expires_at,used) "
            "VALUES(?,?,?,?,datetime('now', '+' || ? || ' minutes'),0)",
            token_hash(token), caller.person.email, caller.person.client, name, kLinkMinutes);
    });
    return {
        {"upload_url", fmt::format("{}/upload/{}/{}", base_url, net::percent_encode(caller.store.workspace()), token)},
        {"expires_in_minutes", kLinkMinutes},
        {"next",
         "give this link to the person: they open it and drop the file (CSV, up to 25 MB; the content never goes "
         "through you). Then `file_list` shows the file id, `file_profile` its shape, `import_run` loads it."}};
}

bool upload_link_valid(Store& store, std::string_view token) {
    return store_reader(store)->count(
               "SELECT count(*) FROM _tavro_uploads "
               "WHERE token_hash=? AND used=0 AND expires_at >= datetime('now')",
               token_hash(token)) > 0;
}

std::string upload_link_owner(Store& store, std::string_view token) { return link_owner(store, token).email; }

Json upload_receive(Store& store, std::string_view token, std::string_view name, std::string_view bytes) {
    const Caller sender(store, link_owner(store, token));
    const auto& person = sender.person.email;
    const auto file = new_file(name, bytes);
    with_writer(store, person, [&](db::Connection& db) {
        // Of two uploads at the same moment, the second finds the link used here.
        if (db.run("UPDATE _tavro_uploads SET used=1 WHERE token_hash=? AND used=0", token_hash(token)) == 0)
            refuse_used_link();
        save(db, sender, file);
    });
    return stored(store, person, file);
}

StoredFile load_stored_file(db::Connection& db, std::string_view file) {
    // Which file it is gets settled first, so that the others' contents are never read.
    for (auto& row :
         db.query("SELECT f.name, b.data, f.sha256 FROM _tavro_files f JOIN _tavro_file_blobs b ON b.id=f.id "
                  "WHERE f.id=(SELECT id FROM _tavro_files WHERE id=?1 OR name=?1 "
                  "ORDER BY id=?1 DESC, uploaded_at DESC, rowid DESC LIMIT 1)",
                  file))
        return {.name = row.text(0), .bytes = row.text(1), .digest = row.text(2)};
    throw Error(fmt::format("file '{}' unknown: `file_list`", file));
}

StoredFile load_visible_file(db::Connection& db, const Person& person, std::string_view file) {
    auto stored = load_stored_file(db, file);
    if (person.hidden.empty()) return stored;
    for (auto& row :
         db.query("SELECT DISTINCT table_name FROM _tavro_imports WHERE sha256=? AND dry_run=0", stored.digest)) {
        // Earlier builds did not record the table, so it may be a hidden one.
        if (row.is_null(0))
            throw Error(fmt::format(
                "file '{}' was imported into a table that your rights may hide: its text is not shown", file));
        if (hides_part_of(person, row.view(0)))
            throw Error(fmt::format(
                "file '{}' was imported into a table that your rights hide in whole or in part: its text is not shown",
                file));
    }
    return stored;
}

void refuse_under_policy(const Sight& sight) {
    if (sight.bound_by_policy()) {
        throw Error(
            "an access policy applies to you: the text of uploaded files is not covered by it, so it is not shown. Ask "
            "an administrator to load the file into a table the policy covers.");
    }
}

}  // namespace tavro
