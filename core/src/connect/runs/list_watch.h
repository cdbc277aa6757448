#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/json.h"
#include "runs/list_page.h"

namespace tavro {

// Tells whether the lists of a service stood still while they were read. Where one is read by page numbers or offsets,
// a record that leaves its place moves all later ones, and the next page begins too late or too early.
//
// It is given each answer, and each record in the order in which the script emitted it. Signs of a list that moved are
// a record that comes again in another page of it, and a total that goes down. A record that two lists have in common
// is none. Several threads may use it.
class ListWatch {
  public:
    struct Record {
        std::size_t key, content;   // as hashes
        const Json* row = nullptr;  // what the table takes of it
    };

    // The script begins again. What it reads from here on counts by itself.
    void read_anew();
    void answered(const ListPage& page);
    // Some of the records that the script emitted since the last answer, with the least and the greatest of their
    // cursors.
    void emitted(std::span<const Record> records, const std::optional<Json>& least,
                 const std::optional<Json>& greatest);
    // Ends a reading, and tells whether another one can find more. `missing` is the number of stored rows that a full
    // read did not bring, and `moves_on` says that the next run does not read these lists from their start.
    bool end_reading(std::int64_t missing, bool moves_on);
    // The signs that records slipped into a page that was read already, as a hash. Absent where there are none. A list
    // at rest shows the same ones each time, such as one that names a person twice who is in two teams.
    std::optional<std::size_t> signs_of_change();
    // Whether two readings missed the rows that the last one did not bring, or nothing can have hidden them.
    bool shows_what_is_gone();
    // How many records the service may leave out of each reading. One without a fixed order, as for records of one
    // time, gives others twice in their place.
    std::size_t may_have_left_out();
    // The cursor up to which every record was read although later ones were skipped. Absent unless the pages came in
    // the ascending order of their cursors.
    std::optional<Json> surely_read();
    // That this reading has come to.
    std::optional<Json> greatest_cursor();
    // The records that had the key of an earlier, different one, where no moved list accounts for it.
    std::size_t same_key();
    // The rows of two such records, as JSON texts. Absent when so much was read that the earlier one is not known.
    struct Pair {
        std::string earlier, later;
    };
    std::optional<Pair> pair_of_same_key();

    // Notes that the row of this key was written. Gives whether it is the run's first one.
    bool written(std::size_t key);

  private:
    // Where a key came last. A run keeps one for each of its records.
    struct Place {
        std::uint32_t number : 31;
        std::uint32_t is_written : 1;
        std::uint32_t content;
    };
    // The records between two answers.
    struct Page {
        std::uint32_t first;
        std::size_t list, position;  // `list` is 0 where the records may be of several
        bool is_joined;              // from several pages of the list
        std::optional<Json> cursor_before;
    };
    // Signs of one kind. `sum` is that of what they are about.
    struct Signs {
        std::size_t count = 0, sum = 0, first_page = 0;
        void add(std::size_t page, std::size_t what = 0);
    };
    // What a list says of its length, and how many records of it had come by then.
    struct Total {
        std::int64_t value, read;
        bool is_steady = true;
    };
    struct Reading {
        std::uint32_t first = 0;
        std::vector<Page> pages = {};
        std::unordered_map<std::size_t, std::optional<Total>> totals = {};  // by list; none where it is something else
        std::vector<std::size_t> elements = {};                             // of the answers, as hashes
        Signs twice = {}, changed = {}, fewer = {};
        Signs past_end = {};          // pages that repeat the last one as a whole
        std::int64_t departures = 0;  // of records from their places
        std::int64_t repetitions = 0;
        std::size_t found = 0;  // records that no earlier reading brought
        std::size_t same_key = 0;
        bool is_shifted = false, is_ascending = true;
        std::optional<Json> greatest = {};
    };
    // The records with which a page begins and the one before ended.
    struct Overlap {
        bool is_open = false;
        std::uint32_t first = 0, count = 0;
    };

    void compare_total(std::size_t list, std::int64_t value);
    void begin_page();
    void end_overlap();
    void judge_repetition(const Place& earlier, std::size_t content);
    void keep_row(const Record& record);
    void keep_pair(const Record& record);
    std::size_t page_of(std::uint32_t number) const;
    std::int64_t records_read(std::size_t list) const;
    static const Total* total_of(const Reading& reading, std::size_t list);
    static bool is_one_list(const Reading& reading);
    std::optional<std::int64_t> records_left_out() const;
    std::size_t repeated_records() const;
    bool fills_gaps() const;
    bool is_at_rest() const;
    std::vector<Signs> signs_of_skipping();
    bool was_read_in_parts() const;
    bool may_hide_records() const;

    std::mutex mutex_;
    std::unordered_map<std::size_t, Place> places_;
    std::uint32_t next_ = 0;
    std::vector<ListPage> answers_;  // since the last record
    Reading reading_;
    std::optional<Reading> before_;
    unsigned readings_ = 1;
    Overlap overlap_;
    // The rows with which the reading began, as JSON texts by their keys.
    std::unordered_map<std::size_t, std::string> rows_;
    std::size_t rows_size_ = 0;
    std::optional<Pair> pair_;
    // A page repeats keys by itself, or a second reading finds all the different records that shared keys in the first
    // one, as in a log of changes that grows meanwhile. Then such records in several pages prove nothing.
    bool repeats_keys_ = false;
};

}  // namespace tavro
