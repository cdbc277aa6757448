#include "net/internal/loop.h"

namespace tavro::net {

namespace {

// Wakes the waiting coroutine when the job that owns it is gone: run, or dropped by a pool that stops.
template <class Handler>
class PoolJob {
  public:
    PoolJob(Handler handler, std::shared_ptr<Loop::Contexts> contexts)
        : contexts_(std::move(contexts)), handler_(std::move(handler)) {}
    PoolJob(const PoolJob&) = delete;
    PoolJob& operator=(const PoolJob&) = delete;
    ~PoolJob() {
        const auto executor = asio::get_associated_executor(handler_);
        asio::post(executor, [handler = std::move(handler_), ran = ran]() mutable { std::move(handler)(ran); });
    }

    bool ran = false;

  private:
    // The woken coroutine may be the last one that a stopping loop waits for, while this thread still posts.
    std::shared_ptr<Loop::Contexts> contexts_;
    Handler handler_;
};

void run(asio::io_context& context) {
    while (true) {
        try {
            context.run();
            return;
        } catch (const std::exception& error) {
            spdlog::error("a connection failed: {}", error.what());
        }
    }
}

}  // namespace

Loop::Loop(BlockingPool& pool, int threads, std::chrono::milliseconds stop_grace, std::stop_token follows)
    : pool_(pool), stop_grace_(stop_grace), stopping_(std::move(follows)) {
    constexpr int kOneThread = 1;
    for (int i = 0; i < threads; ++i) keep_running_.emplace_back(contexts_->emplace_back(kOneThread).get_executor());
}

void Loop::start() {
    for (auto& context : *contexts_) threads_.emplace_back([&context] { run(context); });
}

void Loop::stop() {
    std::call_once(stopped_, [this] {
        stopping_.raise();
        // A coroutine counts as work of its context also while it waits for the pool. The first thread accepts the
        // connections of the others, so it ends before them.
        for (std::size_t i = 0; i < threads_.size(); ++i) {
            keep_running_[i].reset();
            threads_[i].join();
        }
    });
}

void Loop::spawn(const Strand& strand, asio::awaitable<void> coroutine) {
    asio::co_spawn(strand, std::move(coroutine), [](const std::exception_ptr& failure) {
        if (failure) std::rethrow_exception(failure);
    });
}

asio::awaitable<bool> Loop::on_pool(const std::function<void()>& work, const PoolShares& shares) {
    const auto start = [this, &work, &shares](auto handler) {
        auto job = std::make_shared<PoolJob<decltype(handler)>>(std::move(handler), contexts_);
        pool_.post(
            [job = std::move(job), &work] {
                work();
                job->ran = true;
            },
            shares);
    };
    co_return co_await asio::async_initiate<const asio::use_awaitable_t<>, void(bool)>(start, asio::use_awaitable);
}

struct Alarm::State : std::enable_shared_from_this<State> {
    State(const Strand& strand, std::function<void()> on_deadline, std::function<void()> on_flag)
        : timer(strand), on_deadline(std::move(on_deadline)), on_flag(std::move(on_flag)) {}

    // The timer is moved only to an earlier time. When it runs out too early it is set again.
    void arm() {
        if (deadline >= armed_for) return;
        armed_for = deadline;
        timer.expires_at(deadline);
        timer.async_wait([weak = weak_from_this()](const ErrorCode& cancelled) {
            const auto state = weak.lock();
            if (state && !cancelled) state->ran_out();
        });
    }

    void ran_out() {
        armed_for = kNever;
        if (Clock::now() < deadline) return arm();
        deadline = kNever;
        on_deadline();
    }

    asio::basic_waitable_timer<Clock, asio::wait_traits<Clock>, Strand> timer;
    const std::function<void()> on_deadline;
    const std::function<void()> on_flag;
    Deadline deadline = kNever;
    Deadline armed_for = kNever;
};

Alarm::Alarm(const Strand& strand, std::function<void()> on_deadline, const std::stop_token& flag,
             std::function<void()> on_flag)
    : state_(std::make_shared<State>(strand, std::move(on_deadline), std::move(on_flag))),
      flag_watcher_(flag, [strand, weak = std::weak_ptr(state_)] {
          asio::post(strand, [weak] {
              if (const auto state = weak.lock()) state->on_flag();
          });
      }) {}

Alarm::~Alarm() = default;

void Alarm::set(Deadline deadline) {
    state_->deadline = deadline;
    state_->arm();
}

asio::awaitable<void> drain(Socket& socket) {
    ErrorCode error;
    socket.shutdown(tcp::socket::shutdown_send, error);
    std::vector<char> discarded(8 * 1024);
    while (!error) std::tie(error, std::ignore) = co_await socket.async_read_some(asio::buffer(discarded), kAsTuple);
}

}  // namespace tavro::net
