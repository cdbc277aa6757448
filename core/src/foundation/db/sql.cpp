#include "db/sql.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/ascii.h"
#include "base/text.h"

namespace tavro::sql {

namespace {

// The length of the text, quoted name or comment with which the SQL begins; 0 when it begins with anything else. A
// doubled quote inside a text ends one and starts the next.
std::size_t quoted_size(std::string_view sql) {
    struct Span {
        std::string_view start, end;
    };
    static constexpr std::array<Span, 6> kSpans = {
        {{"'", "'"}, {"\"", "\""}, {"`", "`"}, {"[", "]"}, {"--", "\n"}, {"/*", "*/"}}};
    const auto* span = std::ranges::find_if(kSpans, [&](const Span& known) { return sql.starts_with(known.start); });
    if (span == kSpans.end()) return 0;
    const auto end = sql.find(span->end, span->start.size());
    return end == sql.npos ? sql.size() : end + span->end.size();
}

bool is_word(char c) { return is_alnum(c) || c == '_' || static_cast<unsigned char>(c) >= 0x80; }

}  // namespace

std::string ident(std::string_view name) { return '"' + replace_all(name, "\"", "\"\"") + '"'; }

std::string idents(std::span<const std::string> names) {
    std::string list;
    for (const auto& name : names) {
        if (!list.empty()) list += ',';
        list += ident(name);
    }
    return list;
}

std::string literal(std::string_view text) { return '\'' + replace_all(text, "'", "''") + '\''; }

std::string stored_as(std::string_view type, std::string_view expression) {
    // Comparing with a CAST converts the other side as storing it does, and only where nothing is lost.
    const auto converted = fmt::format("CAST({} AS {})", expression, ident(type));
    return fmt::format("iif({0} IS {1}, {0}, {1})", converted, expression);
}

std::vector<Column> table_columns(db::Connection& db, std::string_view table) {
    std::vector<Column> columns;
    for (auto& row : db.query("PRAGMA table_info(" + ident(table) + ")"))
        columns.push_back({row.text(1), row.text(2), static_cast<int>(row.integer(5))});
    return columns;
}

bool table_exists(db::Connection& db, std::string_view name) {
    return db.count("SELECT count(*) FROM sqlite_master WHERE type='table' AND name=?", name) > 0;
}

std::string by_index_if_made(db::Connection& db, std::string_view query, std::string_view index) {
    if (db.count("SELECT count(*) FROM sqlite_master WHERE type='index' AND name=?", index) > 0)
        return std::string(query);
    return replace_all(query, fmt::format("INDEXED BY {}", index), "");
}

void check_object_name(std::string_view name, std::string_view kind) {
    if (!is_snake_case(name, 41) || name.starts_with("sqlite")) {
        throw Error(
            fmt::format("{} '{}' is invalid: a-z, 0-9, _ ; must start with a letter ; 41 characters max", kind, name));
    }
    const bool is_function = name == "json_each" || name == "json_tree" || name.starts_with("pragma_");
    if (is_function && kind != "column")
        throw Error(fmt::format("{} '{}' is invalid: the database itself uses this name", kind, name));
}

std::string code_of(std::string_view sql) {
    std::string code;
    while (!sql.empty()) {
        if (const auto size = quoted_size(sql)) {
            code.append(size, ' ');
            sql.remove_prefix(size);
        } else {
            code += sql.front();
            sql.remove_prefix(1);
        }
    }
    return code;
}

std::string without_values(std::string_view sql) {
    std::string text;
    while (!sql.empty()) {
        auto size = quoted_size(sql);
        const bool is_comment = size > 0 && (sql.front() == '-' || sql.front() == '/');
        bool is_value = size > 0 && sql.front() == '\'';
        if (size == 0) {
            is_value = is_digit(sql.front());
            while (size < sql.size() && (is_word(sql[size]) || (is_value && sql[size] == '.'))) ++size;
            size = std::max<std::size_t>(size, 1);
        }
        if (is_comment)
            text += ' ';
        else if (!is_value)
            text += sql.substr(0, size);
        // The two halves of a text with a doubled quote are one value.
        else if (!text.ends_with('?'))
            text += '?';
        sql.remove_prefix(size);
    }
    return text;
}

std::string_view leading_word(std::string_view sql) {
    std::size_t size = 0;
    while (size < sql.size() && (is_alpha(sql[size]) || sql[size] == '_' || (size > 0 && is_digit(sql[size])))) ++size;
    return sql.substr(0, size);
}

std::set<std::string> words(std::string_view sql) {
    std::set<std::string> found;
    while (!sql.empty()) {
        const auto word = leading_word(sql);
        if (!word.empty()) found.insert(ascii_lower(word));
        sql.remove_prefix(std::max<std::size_t>(word.size(), 1));
    }
    return found;
}

std::string plain_column_ident(std::string_view name, std::string_view label) {
    if (name.empty() || name.size() > 64 || leading_word(name) != name)
        throw Error(fmt::format("{} '{}' is not a plain column name (letters, digits, _)", label, name));
    return ident(name);
}

std::vector<std::string> primary_key(std::vector<Column> columns) {
    std::erase_if(columns, [](const Column& column) { return column.key_position == 0; });
    std::ranges::sort(columns, {}, &Column::key_position);
    std::vector<std::string> names;
    for (auto& column : columns) names.push_back(std::move(column.name));
    return names;
}

}  // namespace tavro::sql
