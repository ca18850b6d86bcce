/*
 * Brings requests to their handlers and answers back to the network thread. Core runs the handler
 * on the calling thread. Whatever answers first, be it Send, Begin or Release, claims the channel,
 * stores the response there and pushes the channel to the outbox, which wakes the network.
 * Streamed bodies and files go through a pipe, and each push announces more of it. Once the outbox
 * is closed, pushed channels are broken instead.
 */
#include "http/channel.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/error.h"
#include "base/log/log.h"
#include "base/workers.h"
#include "http/network.h"

namespace http {

namespace {

constexpr std::uint64_t kFilePiece = 64 << 10;

// For the log: the method and the start of the path, since later segments may hold tokens.
std::string TitleOf(const Request& request) {
    std::size_t end = 0;
    // Stops at the fourth slash: "/a/b/c/d" gives "/a/b/c". A shorter path is kept whole.
    for (int segment = 0; segment < 3 && end != std::string::npos; segment++) end = request.rawPath.find('/', end + 1);
    return (request.method + ' ' + request.rawPath.substr(0, end)).substr(0, 80);
}

class PipeWriter final : public Stream {
public:
    PipeWriter(std::shared_ptr<Answer::Channel> channel, std::shared_ptr<Pipe> pipe)
        : channel_(std::move(channel)), pipe_(std::move(pipe)) {}
    ~PipeWriter() override {
        // The body ends with its writer, so a handler finishes a stream by destroying it.
        if (pipe_->End()) channel_->outbox->Push(channel_);
    }

    bool Write(std::string_view piece) override {
        if (pipe_->Write(piece)) channel_->outbox->Push(channel_);
        return !Gone();
    }
    bool Gone() const override { return pipe_->Broken(); }
    void WhenGone(std::function<void()> call) override {
        if (auto now = pipe_->WhenGone(std::move(call))) channel_->outbox->RunLater(std::move(now));
    }

private:
    const std::shared_ptr<Answer::Channel> channel_;
    const std::shared_ptr<Pipe> pipe_;
};

}  // namespace

void Core::AskWhoTakes(const std::shared_ptr<Answer::Channel>& channel) {
    Run(channel, [this](const Request& head, Answer answer) {
        answer.Send({.status = settings.takesBody(head) ? 200 : 404, .headers = {}, .body = {}});
    });
}

void Core::Run(const std::shared_ptr<Answer::Channel>& channel, const Handler& handler) {
    // Counted before ended_ is read. The other way round, EndHandlers could see zero while a
    // handler is just about to start.
    running_++;
    if (!ended_) {
        try {
            // If the handler throws, its Answer dies during the unwinding, and Release sends a
            // substitute where nothing was sent before.
            handler(std::move(channel->request), Answer(channel));
        } catch (const base::Error& error) {
            base::log::Error("{}: {} {}", channel->title, error.what(), error.Cause());
        } catch (const std::exception& error) {
            base::log::Error("{}: {}", channel->title, error.what());
        } catch (...) {
            base::log::Error("{}: unknown failure", channel->title);
        }
    }
    if (--running_ == 0 && ended_) running_.notify_all();
}

void Core::EndHandlers() {
    ended_ = true;
    // The count may have changed to another number above zero, so it is read again after each
    // wait.
    for (int running = running_; running != 0; running = running_) running_.wait(running);
}

void Outbox::Push(std::shared_ptr<Answer::Channel> channel) {
    {
        std::lock_guard lock(mutex_);
        if (network_) {
            news_.push_back(std::move(channel));
            // Under the lock, since the network thread may end right after it.
            if (news_.size() == 1) network_->DeliverSoon();
            return;
        }
    }
    // Outside the lock, since Break may call RunLater, which takes the same mutex.
    channel->Break();
}

std::vector<std::shared_ptr<Answer::Channel>> Outbox::TakeAll() {
    std::lock_guard lock(mutex_);
    return std::exchange(news_, {});
}

void Outbox::Close() {
    std::vector<std::shared_ptr<Answer::Channel>> late;
    {
        std::lock_guard lock(mutex_);
        network_ = nullptr;
        late.swap(news_);
    }
    for (const auto& channel : late) channel->Break();
}

void Outbox::RunLater(std::function<void()> job) {
    {
        std::lock_guard lock(mutex_);
        // Posted under the lock, so Close can't come between the check and the use of the workers.
        if (network_) return core->workers.Post(std::move(job));
    }
    job();
}

Answer::Channel::Channel(std::shared_ptr<Outbox> outbox, Connection& connection, Request incoming,
                         BodyBudget::Share share)
    : request(std::move(incoming)),
      title(TitleOf(request)),
      outbox(std::move(outbox)),
      connection(&connection),
      share_(std::move(share)),
      encoding_(ChooseEncoding(request.headers.Get("Accept-Encoding"))) {}

bool Answer::Channel::ClaimAnswer() {
    // The exchange lets exactly one caller win, even when several threads answer at the same time.
    if (answered_.exchange(true)) return false;
    share_.Release();
    return true;
}

void Answer::Channel::Send(Response answer) {
    if (!ClaimAnswer()) return;
    Compress(answer, encoding_);
    response = std::move(answer);
    // An empty file needs no pipe, as there is nothing to read.
    if (response.file && response.file->size > 0) pipe = std::make_shared<Pipe>();
    outbox->Push(shared_from_this());
}

std::unique_ptr<Stream> Answer::Channel::Begin(Response head) {
    auto body = std::make_shared<Pipe>();
    if (!ClaimAnswer()) {
        // A second answer gets a stream that is already broken, so its writer learns from Write
        // that nobody listens.
        body->Break();
    } else {
        response = std::move(head);
        pipe = body;
        outbox->Push(shared_from_this());
    }
    return std::make_unique<PipeWriter>(shared_from_this(), std::move(body));
}

void Answer::Channel::ReadFile(std::uint64_t offset) {
    const auto& [file, size] = *response.file;
    // A file of 100 KiB is read as 64 KiB and then, at offset 65536, the remaining 36 KiB.
    const auto piece = file.ReadAt(offset, std::min<std::uint64_t>(size - offset, kFilePiece));
    if (!piece) base::log::Error("{}: can't read the file: {}", title, std::strerror(errno));
    // Without a piece, the file has become shorter than announced.
    if (piece && !piece->empty() ? pipe->Write(*piece) : pipe->End()) outbox->Push(shared_from_this());
}

// The try block covers the whole body, because an exception that left this noexcept function would
// end the process.
void Answer::Channel::Release() noexcept try {
    if (!ClaimAnswer()) return;
    // If an exception is in flight, it is logged where it is caught.
    if (std::uncaught_exceptions() == 0) base::log::Error("{}: the request was left without an answer", title);
    const auto& lost = outbox->core->settings.lost;
    response = lost ? lost() : Response{500, {}, {}, {}};
    outbox->Push(shared_from_this());
} catch (const std::exception& error) {
    base::log::Error("{}: no answer could be sent: {}", title, error.what());
}

void Answer::Channel::Break() {
    // Without a pipe nothing is being streamed, so nobody has to be told.
    if (!pipe) return;
    if (auto call = pipe->Break()) outbox->RunLater(std::move(call));
}

}  // namespace http
