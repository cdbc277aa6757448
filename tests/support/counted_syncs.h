/*
 * Swaps the method table of the writer's open journal for a copy whose xSync counts and then syncs
 * as usual. The callback gets no user data, so the count and the usual table are static, which
 * allows one instance at a time.
 */
#pragma once

#include <sqlite3.h>

#include <utility>

#include "db/connection.h"

namespace tavro::test {

// Counts how often a writer has the disk keep what is in its journal.
class CountedSyncs {
  public:
    explicit CountedSyncs(db::Connection& writer) {
        sqlite3_file_control(writer.handle(), "main", SQLITE_FCNTL_JOURNAL_POINTER, &journal_);
        usual_ = journal_->pMethods;
        counting_ = *usual_;
        counting_.xSync = [](sqlite3_file* file, int flags) {
            ++count_;
            return usual_->xSync(file, flags);
        };
        journal_->pMethods = &counting_;
    }
    // The writer must still be open here, since this writes into its file object.
    ~CountedSyncs() { journal_->pMethods = usual_; }

    static int take() { return std::exchange(count_, 0); }

  private:
    static inline const sqlite3_io_methods* usual_;
    static inline int count_;
    sqlite3_file* journal_ = nullptr;
    sqlite3_io_methods counting_;
};

}  // namespace tavro::test
