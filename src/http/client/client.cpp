#include "http/client/client.h"

#include <arpa/inet.h>
#include <curl/curl.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <ctime>
#include <mutex>
#include <vector>

#include "base/error.h"
#include "base/network/addresses.h"
#include "base/reason.h"
#include "base/text/characters.h"
#include "base/text/values.h"
#include "http/client/utf8_locale.h"

namespace http {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;
using namespace std::chrono_literals;

constexpr std::size_t kHeaderLimit = 1 << 20;
constexpr milliseconds kForever = 1h;
constexpr auto kIdleLimit = 60s;
constexpr std::size_t kMaxIdle = 64;
// Many servers end a connection after 5 s without a request, and one that crosses this end is lost.
constexpr long kIdleSecondsBeforePost = 3;
constexpr std::string_view kNoAnswer = "the connection ended without an answer";

struct Free {
    void operator()(CURLU* url) const { curl_url_cleanup(url); }
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
    void operator()(char* text) const { curl_free(text); }
};
using Url = std::unique_ptr<CURLU, Free>;

std::string Part(const Url& url, CURLUPart part, unsigned flags = 0) {
    char* text = nullptr;
    const CURLUcode failure = curl_url_get(url.get(), part, &text, flags);
    const std::unique_ptr<char, Free> owner(text);  // a host that can't be converted leaves one, too
    return failure == CURLUE_OK ? text : "";
}

[[noreturn]] void RefuseUrl(std::string message) { base::ThrowInvalid(std::move(message), base::Because("address")); }
[[noreturn]] void RefuseHeader(std::string message) { base::ThrowInvalid(std::move(message), base::Because("pairs")); }

// The address of "bücher.example" as "xn--bcher-kva.example". Hosts are compared by this name, as which "ｌocalhost" is
// this machine. It is read anew, since it may also be an IP address by now.
std::string WithAsciiHost(const Url& url) {
    std::string host;
    {
        const Utf8Locale letters;
        host = Part(url, CURLUPART_HOST, CURLU_PUNYCODE);
    }
    if (!base::IsAscii(host) || curl_url_set(url.get(), CURLUPART_HOST, host.c_str(), 0) != CURLUE_OK)
        RefuseUrl("the address can't be read: its host has letters that no host can have");
    return Part(url, CURLUPART_URL);
}

// As its author has written it.
Url ReadUrl(const std::string& text) {
    Url url(curl_url());
    // Blanks and letters beyond ASCII are escaped, as browsers do it.
    const CURLUcode wrong = text.find('\0') == text.npos
                                ? curl_url_set(url.get(), CURLUPART_URL, text.c_str(), CURLU_URLENCODE)
                                : CURLUE_MALFORMED_INPUT;
    if (wrong == CURLUE_BAD_SCHEME || wrong == CURLUE_UNSUPPORTED_SCHEME)
        RefuseUrl("the address must begin with http:// or https://");
    if (wrong != CURLUE_OK) RefuseUrl(fmt::format("the address can't be read: {}", curl_url_strerror(wrong)));
    const std::string scheme = Part(url, CURLUPART_SCHEME);
    if (scheme != "http" && scheme != "https") RefuseUrl("the address must begin with http:// or https://");
    return url;
}

Url ParseUrl(const std::string& text) {
    Url url = ReadUrl(text);
    return base::IsAscii(Part(url, CURLUPART_HOST)) ? std::move(url) : ReadUrl(WithAsciiHost(url));
}

std::string OriginOf(const Url& url) {
    return fmt::format("{}://{}:{}", Part(url, CURLUPART_SCHEME), Part(url, CURLUPART_HOST),
                       Part(url, CURLUPART_PORT, CURLU_DEFAULT_PORT));
}

bool IsToken(std::string_view text) {
    return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
               std::string_view("!#$%&'*+-.^_`|~").find(c) != std::string_view::npos;
    });
}

// A line break in a value would inject a header.
void CheckHeaders(const Outgoing& request) {
    if (!IsToken(request.method)) base::ThrowInvalid("the method is no word");
    for (const auto& [name, value] : request.headers.Fields()) {
        if (!IsToken(name)) RefuseHeader("a header's name may hold letters, digits and hyphens only");
        if (std::any_of(value.begin(), value.end(),
                        [](unsigned char c) { return (c < ' ' && c != '\t') || c == 0x7f; }))
            RefuseHeader(fmt::format("the header {} holds a line end or another control character", name));
    }
}

std::string TextOf(const sockaddr& address) {
    const void* const bytes = address.sa_family == AF_INET6
                                  ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in6&>(address).sin6_addr)
                                  : &reinterpret_cast<const sockaddr_in&>(address).sin_addr;
    char text[INET6_ADDRSTRLEN] = "";
    ::inet_ntop(address.sa_family, bytes, text, sizeof text);
    return text;
}

// A server may have acted on a request whose answer is missing.
bool MayRepeat(const Outgoing& request) { return request.method != "POST" && request.method != "PATCH"; }

// One connection with what it needs. It is driven by the thread that uses it.
struct Line {
    Line() : multi(curl_multi_init()), easy(curl_easy_init()) {
        if (!multi || !easy) throw std::bad_alloc();
        curl_multi_setopt(multi, CURLMOPT_MAXCONNECTS, 4L);
    }
    ~Line() {
        curl_easy_cleanup(easy);
        curl_multi_cleanup(multi);
    }
    Line(const Line&) = delete;

    CURLM* const multi;
    CURL* const easy;
    std::string origin;
    Clock::time_point idleSince;
};

// What the caller's own function threw, to be passed on as it is.
struct CallersFailure {
    std::exception_ptr error;
};

// One request as it goes out, and its answer as it comes in.
struct Transfer {
    const Outgoing& request;
    CURL* easy;
    Response response = {};
    std::string refusal = {};         // why we aborted it
    std::exception_ptr failure = {};  // of the caller's own function
    bool wasSilent = false;
    bool isComplete = false;  // as the caller says
    int sendings = 0;
    std::size_t headerBytes = 0;
    bool hasHead = false;  // whole
    std::size_t bodyBytes = 0;
    Clock::time_point lastByte = Clock::now();  // in either direction
    curl_off_t sentBytes = 0;
    std::uint64_t sent = 0;  // of the file

    // Sees the address itself, so no name can lead elsewhere after it was checked.
    static curl_socket_t Open(void* target, curlsocktype, curl_sockaddr* to) {
        auto& transfer = *static_cast<Transfer*>(target);
        if (!base::IsPublicAddress(TextOf(to->addr))) transfer.refusal = kInnerAddress;
        if (!transfer.refusal.empty()) return CURL_SOCKET_BAD;
        return ::socket(to->family, to->socktype | SOCK_CLOEXEC, to->protocol);
    }
    static int BeforeSending(void* target, char*, char*, int, int) {
        return static_cast<Transfer*>(target)->MaySend() ? CURL_PREREQFUNC_OK : CURL_PREREQFUNC_ABORT;
    }
    static std::size_t TakeHeader(char* bytes, std::size_t size, std::size_t count, void* target) {
        return static_cast<Transfer*>(target)->Header({bytes, size * count}) ? size * count : 0;
    }
    // curl asks for the next piece of the file, or goes back to its beginning to send it again.
    static std::size_t GiveFile(char* bytes, std::size_t size, std::size_t count, void* target) {
        return static_cast<Transfer*>(target)->File(bytes, size * count);
    }
    static int RewindFile(void* target, curl_off_t offset, int) {
        static_cast<Transfer*>(target)->sent = static_cast<std::uint64_t>(offset);
        return CURL_SEEKFUNC_OK;
    }
    static std::size_t TakeBody(char* bytes, std::size_t size, std::size_t count, void* target) {
        return static_cast<Transfer*>(target)->Body({bytes, size * count}) ? size * count : 0;
    }

    milliseconds SilenceLimit() const {
        const bool has_begun = headerBytes > 0 && (!request.hasBegun || request.hasBegun());
        return has_begun ? request.idleLimit : request.firstByteLimit;
    }
    // How long the peer may still be silent. For the other limits curl wakes up by itself.
    milliseconds Patience() {
        const milliseconds limit = SilenceLimit();
        if (limit == 0ms) return kForever;
        curl_off_t sent = 0;
        curl_easy_getinfo(easy, CURLINFO_SIZE_UPLOAD_T, &sent);
        if (sent != sentBytes) lastByte = Clock::now();
        sentBytes = sent;
        const auto left = std::chrono::ceil<milliseconds>(lastByte + limit - Clock::now());
        wasSilent = left <= 0ms;
        return std::clamp<milliseconds>(left, 0ms, kForever);
    }

    bool IsSuccess() const {
        long status = 0;
        curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
        return status >= 200 && status < 300;
    }

private:
    // When a reused connection ends without an answer, curl sends the request again.
    bool MaySend() {
        if (++sendings > 1 && !MayRepeat(request)) refusal = kNoAnswer;
        return refusal.empty();
    }
    bool Header(std::string_view line) {
        lastByte = Clock::now();
        headerBytes += line.size();
        if (headerBytes > kHeaderLimit) refusal = "the head of the answer is too large";
        const auto colon = line.find(':');
        // Every status line resets the headers: "100 Continue" comes before the real response.
        hasHead = hasHead || base::Trim(line).empty();
        if (line.starts_with("HTTP/")) response.headers = {};
        else if (colon != line.npos && colon > 0) Field(line.substr(0, colon), base::Trim(line.substr(colon + 1)));
        else if (base::Trim(line).empty()) AskWhetherComplete();
        return refusal.empty() && !failure && !isComplete;
    }
    void Field(std::string_view name, std::string_view value) {
        // Nested compression multiplies: a few bytes may decompress for hours without any output, so no size limit
        // would catch it.
        if (base::SameIgnoringCase(name, "Content-Encoding") &&
            (value.find_first_of(", \t") != value.npos || !response.headers.All(name).empty()))
            refusal = "the answer is packed more than once";
        response.headers.Add(std::string(name), std::string(value));
    }
    std::size_t File(char* target, std::size_t size) {
        const auto left = std::min<std::uint64_t>(size, request.file->size - sent);
        const ssize_t count = ::pread(request.file->file.Number(), target, left, static_cast<off_t>(sent));
        if (count < 0 || (count == 0 && left > 0)) {
            refusal = "the file can't be read to its end";
            return CURL_READFUNC_ABORT;
        }
        sent += static_cast<std::uint64_t>(count);
        return static_cast<std::size_t>(count);
    }
    bool Body(std::string_view piece) {
        bodyBytes += piece.size();
        if (bodyBytes > request.sizeLimit)
            refusal = fmt::format("the answer is larger than {} bytes", request.sizeLimit);
        else if (request.onBody && IsSuccess()) HandOn(piece);
        else response.body += piece;
        AskWhetherComplete();
        lastByte = Clock::now();  // the caller's own time isn't the peer's silence
        return refusal.empty() && !failure && !isComplete;
    }
    void HandOn(std::string_view piece) {
        try {
            request.onBody(piece);
        } catch (...) {
            failure = std::current_exception();
        }
    }
    void AskWhetherComplete() {
        if (!request.isComplete || !refusal.empty() || failure || !IsSuccess()) return;
        try {
            isComplete = request.isComplete(response);
        } catch (...) {
            failure = std::current_exception();
        }
    }
};

std::unique_ptr<curl_slist, Free> HeaderList(const Outgoing& request) {
    std::unique_ptr<curl_slist, Free> list;
    const auto add = [&](const std::string& line) {
        curl_slist* longer = curl_slist_append(list.get(), line.c_str());
        if (!longer) throw std::bad_alloc();
        static_cast<void>(list.release());
        list.reset(longer);
    };
    for (const auto& [name, value] : request.headers.Fields()) {
        // The caller must not set the headers that frame the body.
        if (base::SameIgnoringCase(name, "Content-Length") || base::SameIgnoringCase(name, "Transfer-Encoding"))
            continue;
        add(value.empty() ? name + ";" : name + ": " + value);  // "name:" alone would mean: leave it out
    }
    // Suppresses the headers that curl would add by default.
    for (const char* name : {"Expect", "Content-Type"})
        if (request.headers.Get(name).empty()) add(std::string(name) + ":");
    return list;
}

std::string Seconds(milliseconds time) { return fmt::format("{:g} s", static_cast<double>(time.count()) / 1000); }

std::string MessageOf(CURLcode result, const Transfer& transfer, const char* words) {
    if (!transfer.refusal.empty()) return transfer.refusal;
    if (transfer.wasSilent) return fmt::format("the server was silent for {}", Seconds(transfer.SilenceLimit()));
    if (result != CURLE_OPERATION_TIMEDOUT) return *words ? words : curl_easy_strerror(result);
    const milliseconds limit = transfer.request.timeLimit;
    if (transfer.sendings == 0)
        return fmt::format("no connection within {}", Seconds(std::min(limit, transfer.request.connectLimit)));
    return fmt::format("no complete answer within the time limit ({})", Seconds(limit));
}

// In the letters in which the caller has written it, unless a redirect led elsewhere.
std::string HostOf(const std::string& url, const std::string& written) {
    const std::string host = Part(ParseUrl(url), CURLUPART_HOST);
    return Part(ParseUrl(written), CURLUPART_HOST) == host ? Part(ReadUrl(written), CURLUPART_HOST) : host;
}

base::Reason ReasonOf(CURLcode result, const Transfer& transfer, const std::string& url, std::string_view message) {
    // Once the request is out, the server may have done what it asks for.
    const auto broken = [&] {
        return (transfer.sendings > 0 ? base::Because("no_answer") : base::Because("no_connection")).Quoting(message);
    };
    if (transfer.refusal == kNoAnswer) return broken();
    if (!transfer.refusal.empty()) return {};
    if (transfer.wasSilent) return base::Because("too_slow");
    switch (result) {
        case CURLE_COULDNT_RESOLVE_HOST:
            return base::Because("unknown_host").With("host", HostOf(url, transfer.request.url));
        case CURLE_OPERATION_TIMEDOUT:
            if (transfer.sendings > 0) return base::Because("too_slow");
            [[fallthrough]];
        case CURLE_COULDNT_CONNECT:
        case CURLE_SEND_ERROR:
        case CURLE_RECV_ERROR:
        case CURLE_HTTP2:
        case CURLE_HTTP2_STREAM:
        case CURLE_PARTIAL_FILE:
        case CURLE_GOT_NOTHING: return broken();
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_PEER_FAILED_VERIFICATION: return base::Because("certificate").Quoting(message);
        default: return {};
    }
}

bool IsRedirect(int status) {
    return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

// Secrets may follow a redirect only to the same server, or to the same host over TLS.
bool MayKnowSecrets(const Url& from, const Url& to) {
    return OriginOf(from) == OriginOf(to) ||
           (Part(from, CURLUPART_HOST) == Part(to, CURLUPART_HOST) && Part(to, CURLUPART_SCHEME) == "https");
}

// What the next server gets after a redirect.
void Follow(Outgoing& request, int status, bool keeps_secrets) {
    // 307 and 308 ask for the same request again.
    if (status != 307 && status != 308) {
        if (request.method != "HEAD") request.method = "GET";
        request.body.clear();
        request.file.reset();
    }
    Headers kept;
    for (const auto& [name, value] : request.headers.Fields()) {
        const auto is = [&name = name](std::string_view other) { return base::SameIgnoringCase(name, other); };
        if (request.body.empty() && !request.file && is("Content-Type")) continue;
        if (!keeps_secrets && (is("Host") || is("Authorization") || is("Cookie") || is("Proxy-Authorization")))
            continue;
        kept.Add(name, value);
    }
    request.headers = std::move(kept);
}

}  // namespace

struct Client::State {
    // The idle connection that was last used for this server, else a new one.
    std::unique_ptr<Line> Take(const std::string& origin) {
        std::vector<std::unique_ptr<Line>> old;  // closed outside the lock
        std::unique_ptr<Line> line;
        {
            const std::lock_guard lock(mutex);
            while (!idle.empty() && (idle.size() > kMaxIdle || Clock::now() - idle.front()->idleSince > kIdleLimit)) {
                old.push_back(std::move(idle.front()));
                idle.erase(idle.begin());
            }
            const auto found =
                std::find_if(idle.rbegin(), idle.rend(), [&](const auto& each) { return each->origin == origin; });
            if (found != idle.rend()) {
                line = std::move(*found);
                idle.erase(std::next(found).base());
            }
        }
        if (!line) line = std::make_unique<Line>();
        line->origin = origin;
        return line;
    }
    void Return(std::unique_ptr<Line> line) {
        line->idleSince = Clock::now();
        const std::lock_guard lock(mutex);
        idle.push_back(std::move(line));
    }

    std::mutex mutex;
    std::vector<std::unique_ptr<Line>> idle;  // the longest idle first
};

Client::Client() : state_(std::make_unique<State>()) {
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (started != CURLE_OK) throw std::runtime_error("libcurl doesn't start");
}

Client::~Client() = default;

namespace {

// One request and its answer, without redirects. `has_succeeded`, also of an answer that doesn't come whole.
Response Exchange(Line& line, const Outgoing& request, const std::string& url, milliseconds time, std::string& location,
                  bool& has_succeeded) {
    CURL* const easy = line.easy;
    char words[CURL_ERROR_SIZE] = "";
    Transfer transfer{.request = request, .easy = easy};
    const auto headers = HeaderList(request);

    curl_easy_setopt(easy, CURLOPT_ERRORBUFFER, words);
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // never waits for a name server beyond the time limit
    curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(easy, CURLOPT_URL, url.c_str());
    curl_easy_setopt(easy, CURLOPT_TIMEOUT_MS, static_cast<long>(std::max(time, 1ms).count()));
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request.connectLimit.count()));
    if (!MayRepeat(request)) curl_easy_setopt(easy, CURLOPT_MAXAGE_CONN, kIdleSecondsBeforePost);
    curl_easy_setopt(easy, CURLOPT_USERAGENT, "Quenrift");
    curl_easy_setopt(easy, CURLOPT_HTTPHEADER, headers.get());
    // A company's own CA certificates, from the variable that other programs read, too.
    if (const char* certificates = std::getenv("SSL_CERT_FILE")) curl_easy_setopt(easy, CURLOPT_CAINFO, certificates);
    if (const Access& access = request.access; !access.socket.empty() || !access.certificate.empty()) {
        const auto set = [easy](CURLoption option, const std::string& value) {
            if (!value.empty()) curl_easy_setopt(easy, option, value.c_str());
        };
        set(CURLOPT_UNIX_SOCKET_PATH, access.socket);
        set(CURLOPT_CAINFO, access.authorities);
        set(CURLOPT_SSLCERT, access.certificate);
        set(CURLOPT_SSLKEY, access.key);
    }
    // A caller that sets Accept-Encoding itself gets the body undecoded.
    if (request.headers.Get("Accept-Encoding").empty())
        curl_easy_setopt(easy, CURLOPT_ACCEPT_ENCODING, "gzip, deflate");
    // An answer to HEAD has no body, which curl knows only of a request without one.
    if (request.method == "HEAD") {
        curl_easy_setopt(easy, CURLOPT_NOBODY, 1L);
    } else if (request.file) {
        curl_easy_setopt(easy, CURLOPT_POST, 1L);
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.file->size));
        curl_easy_setopt(easy, CURLOPT_READFUNCTION, Transfer::GiveFile);
        curl_easy_setopt(easy, CURLOPT_READDATA, &transfer);
        curl_easy_setopt(easy, CURLOPT_SEEKFUNCTION, Transfer::RewindFile);
        curl_easy_setopt(easy, CURLOPT_SEEKDATA, &transfer);
    } else if (!request.body.empty()) {
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
        curl_easy_setopt(easy, CURLOPT_POSTFIELDS, request.body.data());
    } else if (request.method != "GET") {
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE, 0L);
        curl_easy_setopt(easy, CURLOPT_POSTFIELDS, "");
    }
    curl_easy_setopt(easy, CURLOPT_CUSTOMREQUEST, request.method.c_str());
    curl_easy_setopt(easy, CURLOPT_PREREQFUNCTION, Transfer::BeforeSending);
    curl_easy_setopt(easy, CURLOPT_PREREQDATA, &transfer);
    curl_easy_setopt(easy, CURLOPT_HEADERFUNCTION, Transfer::TakeHeader);
    curl_easy_setopt(easy, CURLOPT_HEADERDATA, &transfer);
    curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, Transfer::TakeBody);
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, &transfer);

    if (request.publicOnly) {
        curl_easy_setopt(easy, CURLOPT_OPENSOCKETFUNCTION, Transfer::Open);
        curl_easy_setopt(easy, CURLOPT_OPENSOCKETDATA, &transfer);
        curl_easy_setopt(easy, CURLOPT_PROXY, "");
    }

    curl_multi_add_handle(line.multi, easy);
    CURLcode result = CURLE_ABORTED_BY_CALLBACK;
    {
        const std::stop_callback wake(request.stop, [&line] { curl_multi_wakeup(line.multi); });
        int running = 1;
        while (!request.stop.stop_requested() && curl_multi_perform(line.multi, &running) == CURLM_OK && running) {
            const milliseconds patience = transfer.Patience();
            if (transfer.wasSilent) break;
            curl_multi_poll(line.multi, nullptr, 0, static_cast<int>(patience.count()), nullptr);
        }
        int left = 0;
        while (const CURLMsg* message = curl_multi_info_read(line.multi, &left))
            if (message->msg == CURLMSG_DONE) result = message->data.result;
    }
    if (result == CURLE_OK && !transfer.hasHead) result = CURLE_RECV_ERROR;  // curl takes half a head for an answer
    if (transfer.isComplete) result = CURLE_OK;
    if (result == CURLE_OK) {
        long status = 0;
        curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
        transfer.response.status = static_cast<int>(status);
        char* next = nullptr;
        if (IsRedirect(transfer.response.status)) curl_easy_getinfo(easy, CURLINFO_REDIRECT_URL, &next);
        location = next ? next : "";
    }
    has_succeeded = transfer.IsSuccess();
    curl_multi_remove_handle(line.multi, easy);
    curl_easy_reset(easy);  // the handle outlives the data that its options point to
    if (transfer.failure) throw CallersFailure{transfer.failure};
    if (request.stop.stop_requested()) base::ThrowInternal("the request was canceled");
    if (result == CURLE_OK) return std::move(transfer.response);
    const std::string message = MessageOf(result, transfer, words);
    base::ThrowInternal(message, ReasonOf(result, transfer, url, message));
}

// Makes the headers match the decompressed body.
void DropEncoding(const Outgoing& request, Response& response) {
    const std::string encoding = base::Lower(response.headers.Get("Content-Encoding"));
    if (!request.headers.Get("Accept-Encoding").empty() || encoding.empty() || encoding == "identity") return;
    Headers kept;
    for (const auto& [name, value] : response.headers.Fields())
        if (!base::SameIgnoringCase(name, "Content-Encoding") && !base::SameIgnoringCase(name, "Content-Length"))
            kept.Add(name, value);
    response.headers = std::move(kept);
}

}  // namespace

std::string WithoutSecrets(const std::string& url) {
    const Url parsed = ParseUrl(url);
    for (const CURLUPart part : {CURLUPART_USER, CURLUPART_PASSWORD, CURLUPART_QUERY, CURLUPART_FRAGMENT})
        curl_url_set(parsed.get(), part, nullptr, 0);
    return Part(parsed, CURLUPART_URL);
}

Destination DestinationOf(const std::string& url) {
    const Url parsed = ParseUrl(url);
    return {.scheme = Part(parsed, CURLUPART_SCHEME),
            .host = Part(parsed, CURLUPART_HOST),
            .port = std::stoi(Part(parsed, CURLUPART_PORT, CURLU_DEFAULT_PORT)),
            .path = Part(parsed, CURLUPART_PATH)};
}

Response Client::Send(const Outgoing& first) {
    CheckHeaders(first);
    Outgoing request = first;
    const auto end = Clock::now() + first.timeLimit;
    Url url = ParseUrl(request.url);
    // Those that others have opened may lead anywhere.
    auto line = state_->Take((first.publicOnly ? "public " : "") + OriginOf(url));
    for (int redirects = 0;; ++redirects) {
        const std::string server = OriginOf(url);
        std::string location;
        bool has_succeeded = false;
        try {
            const auto left = std::chrono::ceil<milliseconds>(end - Clock::now());  // never ends before `end`
            Response response = Exchange(*line, request, Part(url, CURLUPART_URL), left, location, has_succeeded);
            if (location.empty()) {
                DropEncoding(request, response);
                state_->Return(std::move(line));
                return response;
            }
            if (redirects == first.redirects)
                base::ThrowInternal(
                    fmt::format("too many redirects: stopped after {} redirects", redirects),
                    redirects > 0 ? base::Reason() : base::Because("moved").With("address", WithoutSecrets(location)));
            Url next = ParseUrl(location);
            if (first.onRedirect) first.onRedirect(location);
            Follow(request, response.status, MayKnowSecrets(url, next));
            url = std::move(next);
        } catch (const CallersFailure& failure) {
            std::rethrow_exception(failure.error);
        } catch (const base::Error& error) {
            if (error.what() == kInnerAddress) throw;
            std::string message = fmt::format("{} {}: {}", request.method, server, error.what());
            if (has_succeeded) throw HalfAnswer(std::move(message), base::ReasonOf(error));
            base::ThrowInternal(std::move(message), base::ReasonOf(error));
        }
    }
}

std::chrono::seconds RetryAfter(const Response& response) {
    std::int64_t seconds = 0;
    const std::string_view header = response.headers.Get("Retry-After");
    const auto [end, error] = std::from_chars(header.data(), header.data() + header.size(), seconds);
    // It may also be a date.
    if (error != std::errc() && !header.empty())
        if (const std::time_t date = curl_getdate(std::string(header).c_str(), nullptr); date >= 0)
            seconds = date - std::time(nullptr);
    return std::chrono::seconds(std::max<std::int64_t>(seconds, 0));
}

}  // namespace http
