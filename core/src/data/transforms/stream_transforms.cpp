/*
 * Checks the `transform` member of a stream's definition and turns it into columns with their pack
 * transforms and integer arguments. Conflicts that concern the whole stream are refused first;
 * then each column passes check_column and read_entry, and the first fault ends the check.
 * stores_keyed_values resolves the same names but passes over those it cannot find.
 */
#include "transforms/stream_transforms.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

std::optional<FoundTransform> find_named(const Json& entry) {
    const auto& name = entry.is_string() ? entry : member(entry, "name");
    return name.is_string() ? find_pack_transform(name.get<std::string>()) : std::nullopt;
}

StreamTransform read_entry(const std::string& column, const Json& entry) {
    const auto& arguments = member(entry, "args");
    const auto found = find_named(entry);
    if (!found || !found->transform.offers("fetch")) {
        throw Error(
            fmt::format("column '{}': a stream transforms with a built-in extension that has the `fetch` hook "
                        "(extension_pack_list shows them), as in 'anonymization.pseudonym'",
                        column));
    }
    const auto is_integer = [](const Json& item) { return item.is_number_integer(); };
    // A null Json has size 0, so an entry without `args` fits a transform that takes none. A 2.0
    // is a float in Json and is refused.
    if (arguments.size() != found->transform.arguments || !std::ranges::all_of(arguments, is_integer)) {
        throw Error(fmt::format("column '{}': '{}' takes {} integer argument(s) in `args`", column,
                                pack_transform_name(found->pack, found->transform), found->transform.arguments));
    }
    StreamTransform transform{column, *found, {}};
    for (const auto& argument : arguments) transform.arguments.push_back(argument.get<std::int64_t>());
    return transform;
}

void check_column(const StreamSpec& stream, const std::string& column) {
    const auto& path = member(*stream.paths, column);
    if (path.is_null()) throw Error(fmt::format("column '{}' is transformed but not in the mapping", column));
    if (contains(stream.key_columns, column))
        throw Error(fmt::format("column '{}' is part of the key: it cannot be transformed", column));
    // The cursor is compared by its path, not by the column's name: a column `changed` mapped to
    // `updated_at` is refused when the cursor field is `updated_at`. Without a cursor this never
    // matches, because a null path was refused above.
    if (path == or_null(stream.incremental.cursor_field))
        throw Error(fmt::format("column '{}' holds the cursor: it cannot be transformed", column));
}

}  // namespace

std::vector<StreamTransform> validate_stream_transforms(const StreamSpec& stream) {
    std::vector<StreamTransform> transforms;
    const auto& columns = *stream.transform;
    if (columns.is_null()) return transforms;
    if (!columns.is_object()) throw Error("`transform` names columns: {column: 'anonymization.pseudonym'}");
    if (stream.raw) throw Error("`transform` and `raw` exclude each other: a raw record is clear");
    if (stream.write)
        throw Error("`transform` and `write` exclude each other: the provider would get the transformed values");
    for (const auto& [column, entry] : columns.items()) {
        check_column(stream, column);
        transforms.push_back(read_entry(column, entry));
    }
    return transforms;
}

bool stores_keyed_values(const StreamSpec& stream) {
    // Iterating a Json object visits its values, here the entries. A null has none, so a stream
    // without transforms gives false.
    return std::ranges::any_of(*stream.transform, [](const Json& entry) {
        const auto found = find_named(entry);
        return found && found->transform.uses_secret;
    });
}

}  // namespace tavro
