#pragma once

#include <functional>
#include <stop_token>
#include <string>

#include "store/row_buffer.h"
#include "store/store.h"

// Tables whose rows nobody reads: those of a persisted view until all of them are written, and from then on the earlier
// ones. They may be many millions, so they are written and deleted in turns, between which others write. To everybody
// who asks, such a table is a closed one of the catalogue. (LargeViews.*)
namespace tavro {

inline constexpr std::string_view kUnreadTablePrefix = "_tavro_unread_";

// A table that is being filled. Unless it has taken its place by the end, delete_unread_tables deletes it, as it does
// after a kill.
class UnreadTable {
  public:
    // `create` makes the table of that name.
    UnreadTable(Store& store, const std::function<void(db::Connection&, const std::string& name)>& create);
    ~UnreadTable() { store_.discard_unread(name_); }
    UnreadTable(const UnreadTable&) = delete;
    UnreadTable& operator=(const UnreadTable&) = delete;

    // Throws a db::LimitError when `cancel` is raised or the server stops.
    void fill(RowBuffer& rows, const std::stop_token& cancel);
    // Gives it the name under which it is read, in the caller's transaction. The name must be free.
    void take_place(db::Connection& writer, const std::string& table) const;

  private:
    Store& store_;
    const std::string name_;
};

// Takes the table away in the caller's transaction, if it exists. A large one only loses its name, and is deleted
// later.
void discard_table(Store& store, db::Connection& writer, const std::string& table);

// Deletes what was discarded. When the server stops, the rest waits for the next start.
void delete_unread_tables(Store& store);

}  // namespace tavro
