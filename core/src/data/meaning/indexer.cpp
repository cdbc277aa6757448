#include "meaning/indexer.h"

#include <spdlog/spdlog.h>

#include <algorithm>
#include <future>
#include <set>
#include <thread>

#include "base/thread.h"
#include "embedding/embedder.h"
#include "meaning/batch.h"

namespace tavro {

namespace {

using embedding::Embedder;
using embedding::Vector;
using Texts = std::span<const std::string_view>;

// Lets those who wait for the writer take their turn.
constexpr std::chrono::milliseconds kPauseBetweenBatches{2};
// What a thread embeds at a time. Larger products are no faster, and threads would end further apart.
constexpr std::size_t kTextsInShare = 4;
// Stands for the whole run among the tables whose failures are logged.
constexpr const char* kWholeRun = "the index";

// A text that the model fails on gets an empty vector, and does not take the others of its batch with it.
void embed_or_leave_empty(const Embedder& model, Texts texts, Vector* vectors, const std::stop_token& stop) {
    try {
        std::ranges::move(model.embed_batch(texts, stop), vectors);
    } catch (const Error&) {
        if (stop.stop_requested()) throw;
        for (std::size_t i = 0; texts.size() > 1 && i < texts.size(); ++i)
            embed_or_leave_empty(model, texts.subspan(i, 1), vectors + i, stop);
    }
}

// Runs the work on so many threads at once, this one among them, and throws what one of them threw.
void run_on_threads(std::size_t count, const std::function<void()>& work) {
    std::vector<std::packaged_task<void()>> parts;
    for (std::size_t i = 0; i < count; ++i) parts.emplace_back(work);
    std::vector<Thread> helpers;
    for (std::size_t i = 1; i < count; ++i) helpers.emplace_back([&part = parts[i]] { part(); });
    parts[0]();
    for (auto& part : parts) part.get_future().get();
}

// Each thread embeds whole texts by itself. Threads that shared every matrix product would wait for the slowest of them
// hundreds of times a batch, which costs much on a machine that has other work.
std::vector<Vector> embed_on_half_the_cores(const Embedder& model, Texts texts, const std::stop_token& stop) {
    std::vector<Vector> vectors(texts.size());
    if (texts.empty()) return vectors;
    const std::size_t shares = (texts.size() + kTextsInShare - 1) / kTextsInShare;
    std::atomic<std::size_t> next_share = 0;
    run_on_threads(std::clamp<std::size_t>(std::thread::hardware_concurrency() / 2, 1, shares), [&] {
        for (auto share = next_share++; share < shares; share = next_share++) {
            const auto first = share * kTextsInShare;
            const auto count = std::min(kTextsInShare, texts.size() - first);
            embed_or_leave_empty(model, texts.subspan(first, count), &vectors[first], stop);
        }
    });
    return vectors;
}

// SELECT DISTINCT would read the whole queue.
std::vector<std::string> queued_tables(db::Connection& db) {
    std::vector<std::string> tables;
    while (auto table = db.find<std::string>("SELECT min(tbl) FROM _tavro_meaning_dirty WHERE tbl>?",
                                             tables.empty() ? "" : tables.back()))
        tables.push_back(std::move(*table));
    return tables;
}

}  // namespace

void Indexer::wake() {
    if (!woken_.exchange(true)) thread_.post([this] { work(); });
}

void Indexer::stop() {
    stop_.raise();
    thread_.stop();
}

void Indexer::work() {
    woken_ = false;
    try {
        run();
        logged_failures_.erase(kWholeRun);
    } catch (const std::exception& error) {
        log_once(kWholeRun, error.what());
    }
}

// The tables take turns, and each goes on after the keys of its last batch, so that neither a long table nor rows that
// change all the time keep the others waiting.
void Indexer::run() {
    if (!meaning_installed(store_)) return;
    const auto model = model_.load(store_);
    std::map<std::string, std::string> next_keys;
    std::set<std::string> failed;
    while (meaning_installed(store_)) {
        auto tables = queued_tables(*store_reader(store_));
        std::erase_if(tables, [&](const std::string& table) { return failed.contains(table); });
        if (tables.empty() && !queue_more()) return;
        for (const auto& table : tables) {
            try {
                next_keys[table] = index_batch(*model, table, next_keys[table]);
                logged_failures_.erase(table);
            } catch (const Error& error) {
                failed.insert(table);
                log_once(table, error.what());
            }
            if (!sleep_for(stop_.token(), kPauseBetweenBatches)) return;
        }
    }
}

// What this run has indexed may have made room, and so may whoever deleted rows or tables.
bool Indexer::queue_more() {
    return has_room_for_more(*store_reader(store_)) && with_writer(store_, "system", queue_rows_with_room);
}

std::string Indexer::index_batch(const Embedder& model, const std::string& table, const std::string& first_key) {
    IndexBatch batch(*store_reader(store_), table, first_key, model.dimension());
    {
        const std::lock_guard lock(cores_);
        batch.set_vectors(embed_on_half_the_cores(model, batch.texts(), stop_.token()));
    }
    with_writer(store_, "system", [&](db::Connection& db) { batch.save(db); });
    return batch.next_key();
}

void Indexer::log_once(const std::string& subject, const std::string& reason) {
    if (stop_.raised() || std::exchange(logged_failures_[subject], reason) == reason) return;
    spdlog::warn("search by meaning in {}, {}: {}", store_.workspace(), subject, reason);
}

}  // namespace tavro
