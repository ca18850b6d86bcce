#include "http/client/mail.h"

#include <curl/curl.h>
#include <fmt/chrono.h>

#include <algorithm>
#include <cstdlib>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/network/addresses.h"
#include "base/reason.h"
#include "base/text/utf8.h"
#include "base/time.h"
#include "http/client/utf8_locale.h"
#include "http/message.h"

namespace http {
namespace {

constexpr int kTlsPort = 465;
// Of an address, as mail servers accept it.
constexpr std::size_t kMaxAddress = 254;

struct Free {
    void operator()(CURL* easy) const { curl_easy_cleanup(easy); }
    void operator()(CURLU* url) const { curl_url_cleanup(url); }
    void operator()(curl_mime* mime) const { curl_mime_free(mime); }
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
using List = std::unique_ptr<curl_slist, Free>;

void Add(List& list, const std::string& line) {
    curl_slist* longer = curl_slist_append(list.get(), line.c_str());
    if (!longer) throw std::bad_alloc();
    static_cast<void>(list.release());
    list.reset(longer);
}

std::string UrlOf(const MailServer& server) {
    const std::unique_ptr<CURLU, Free> url(curl_url());
    const std::string port = std::to_string(server.port);
    char* text = nullptr;
    if (curl_url_set(url.get(), CURLUPART_SCHEME, server.port == kTlsPort ? "smtps" : "smtp", 0) != CURLUE_OK ||
        curl_url_set(url.get(), CURLUPART_HOST, server.host.c_str(), 0) != CURLUE_OK ||
        curl_url_set(url.get(), CURLUPART_PORT, port.c_str(), 0) != CURLUE_OK ||
        curl_url_get(url.get(), CURLUPART_URL, &text, 0) != CURLUE_OK)
        base::ThrowInvalid("the mail server's name can't be read: " + server.host,
                           base::Because("unknown_host").With("host", server.host));
    std::string copy(text);
    curl_free(text);
    return copy;
}

// A header's text in words that every mail program reads, each short enough for a line of its own. A line end would
// begin another header.
std::string Encoded(std::string text) {
    constexpr std::size_t kMaxWord = 42;  // 56 letters in Base64, and 12 around them
    text = base::ToUtf8(text);
    std::ranges::replace_if(
        text, [](unsigned char c) { return c < ' ' || c == 0x7f; }, ' ');
    if (text.size() <= kMaxWord && std::ranges::all_of(text, [](unsigned char c) { return c < 0x80 && c != '='; }))
        return text;
    std::string words;
    for (std::size_t begin = 0; begin < text.size();) {
        std::size_t end = std::min(begin + kMaxWord, text.size());
        while (end < text.size() && (static_cast<unsigned char>(text[end]) & 0xC0) == 0x80) --end;
        words += fmt::format("{}=?UTF-8?B?{}?=", begin == 0 ? "" : "\r\n ",
                             base::Base64(std::string_view(text).substr(begin, end - begin)));
        begin = end;
    }
    return words;
}

List HeadersOf(const Mail& mail) {
    List headers;
    const std::string sender = mail.senderName.empty() ? "" : Encoded(mail.senderName) + " ";
    Add(headers, "From: " + sender + "<" + mail.from + ">");
    Add(headers, "To: <" + mail.to + ">");
    Add(headers, "Subject: " + Encoded(mail.subject));
    Add(headers, fmt::format("Date: {:%a, %d %b %Y %H:%M:%S} +0000",
                             fmt::gmtime(std::chrono::system_clock::to_time_t(base::Now()))));
    Add(headers, "Message-ID: <" + base::UUID() + mail.from.substr(mail.from.rfind('@')) + ">");
    return headers;
}

void AddText(curl_mime* parent, const std::string& text, const char* type) {
    curl_mimepart* part = curl_mime_addpart(parent);
    curl_mime_data(part, text.data(), text.size());
    curl_mime_type(part, type);
    curl_mime_encoder(part, "base64");
}

void AddAttachment(curl_mime* parent, const Mail::Attachment& attachment) {
    curl_mimepart* part = curl_mime_addpart(parent);
    if (curl_mime_filedata(part, attachment.file.c_str()) != CURLE_OK)
        base::ThrowInternal("can't read the attachment " + attachment.name, {});
    curl_mime_type(part, "application/octet-stream");
    curl_mime_encoder(part, "base64");
    List headers;
    Add(headers, "Content-Disposition: attachment; filename*=UTF-8''" + EncodePercent(base::ToUtf8(attachment.name)));
    curl_mime_headers(part, headers.release(), 1);
}

std::unique_ptr<curl_mime, Free> BodyOf(CURL* easy, const Mail& mail) {
    std::unique_ptr<curl_mime, Free> body(curl_mime_init(easy));
    curl_mime* versions = curl_mime_init(easy);
    curl_mimepart* first = curl_mime_addpart(body.get());
    if (!first || curl_mime_subparts(first, versions) != CURLE_OK) throw std::bad_alloc();
    curl_mime_type(first, "multipart/alternative");
    // The last one that a reader understands is shown.
    AddText(versions, mail.text, "text/plain; charset=utf-8");
    AddText(versions, mail.html, "text/html; charset=utf-8");
    for (const Mail::Attachment& attachment : mail.attachments) AddAttachment(body.get(), attachment);
    return body;
}

// The server's latest refusal: "550 5.1.1 No such user".
std::size_t TakeReply(char* bytes, std::size_t size, std::size_t count, void* target) {
    const std::string_view line(bytes, size * count);
    if (line.starts_with('4') || line.starts_with('5'))
        static_cast<std::string*>(target)->assign(line.substr(0, line.find_last_not_of("\r\n") + 1));
    return size * count;
}

int EndWhenStopped(void* stop, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return static_cast<const std::stop_token*>(stop)->stop_requested() ? 1 : 0;
}

[[noreturn]] void Fail(CURLcode result, const MailServer& server, std::string_view words, const std::string& reply) {
    const std::string message = base::ToUtf8(reply.empty() ? words : reply);
    switch (result) {
        case CURLE_ABORTED_BY_CALLBACK: base::ThrowInternal("the mail was canceled", {});
        case CURLE_OPERATION_TIMEDOUT: base::ThrowInternal("timeout", base::Because("mail_slow"));
        case CURLE_COULDNT_RESOLVE_HOST:
            base::ThrowInternal(message, base::Because("unknown_host").With("host", server.host));
        case CURLE_COULDNT_CONNECT:
        case CURLE_GOT_NOTHING: base::ThrowInternal(message, base::Because("no_connection").Quoting(message));
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_PEER_FAILED_VERIFICATION:
            base::ThrowInternal(message, base::Because("certificate").Quoting(message));
        case CURLE_LOGIN_DENIED:
            base::ThrowInternal("the mail server refused the login: " + message,
                                base::Because("mail_login").Quoting(message));
        default:
            if (reply.empty()) base::ThrowInternal(message, base::Because("no_connection").Quoting(message));
            base::ThrowInternal("the mail server refused the mail: " + message,
                                base::Because("mail_refused").Quoting(message));
    }
}

}  // namespace

bool IsMailAddress(std::string_view text) {
    const auto at = text.find('@');
    return at != text.npos && at > 0 && at + 1 < text.size() && text.find('@', at + 1) == text.npos &&
           text.size() <= kMaxAddress && std::ranges::none_of(text, [](unsigned char c) {
               return c <= ' ' || c == 0x7f ||
                      std::string_view("<>()[]\\,;:\"").find(static_cast<char>(c)) != std::string_view::npos;
           });
}

struct MailClient::State {
    CURLcode Try(const Mail& mail, std::chrono::milliseconds timeout, const std::stop_token& stop, std::string& reply);

    const MailServer server;
    std::string user = server.user;  // as whom it logs in
    const bool isLocal = base::IsLoopback(server.host);
    const std::unique_ptr<CURL, Free> easy{curl_easy_init()};
    bool lacksTls = false;
    char words[CURL_ERROR_SIZE] = "";
};

CURLcode MailClient::State::Try(const Mail& mail, std::chrono::milliseconds timeout, const std::stop_token& stop,
                                std::string& reply) {
    CURL* const handle = easy.get();
    curl_easy_reset(handle);  // which keeps its connection
    const List headers = HeadersOf(mail);
    List recipients;
    Add(recipients, "<" + mail.to + ">");
    const auto body = BodyOf(handle, mail);
    const bool logs_in = !user.empty() && !server.password.empty() && !lacksTls;

    curl_easy_setopt(handle, CURLOPT_ERRORBUFFER, words);
    curl_easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(handle, CURLOPT_QUICK_EXIT, 1L);  // never waits for a name server beyond the time limit
    curl_easy_setopt(handle, CURLOPT_PROTOCOLS_STR, "smtp,smtps");
    curl_easy_setopt(handle, CURLOPT_URL, UrlOf(server).c_str());
    curl_easy_setopt(handle, CURLOPT_TIMEOUT_MS, static_cast<long>(std::max<std::int64_t>(timeout.count(), 1)));
    // A login insists on encryption, so that nobody between can hide the server's offer and read the password.
    curl_easy_setopt(handle, CURLOPT_USE_SSL, static_cast<long>(logs_in && !isLocal ? CURLUSESSL_ALL : CURLUSESSL_TRY));
    if (const char* certificates = std::getenv("SSL_CERT_FILE")) curl_easy_setopt(handle, CURLOPT_CAINFO, certificates);
    // Mail servers use a self-made certificate towards their own machine, where nobody can stand between.
    if (isLocal) {
        curl_easy_setopt(handle, CURLOPT_SSL_VERIFYPEER, 0L);
        curl_easy_setopt(handle, CURLOPT_SSL_VERIFYHOST, 0L);
    }
    if (logs_in) {
        curl_easy_setopt(handle, CURLOPT_USERNAME, user.c_str());
        curl_easy_setopt(handle, CURLOPT_PASSWORD, server.password.c_str());
    }
    curl_easy_setopt(handle, CURLOPT_MAIL_FROM, ("<" + mail.from + ">").c_str());
    curl_easy_setopt(handle, CURLOPT_MAIL_RCPT, recipients.get());
    curl_easy_setopt(handle, CURLOPT_HTTPHEADER, headers.get());
    curl_easy_setopt(handle, CURLOPT_MIMEPOST, body.get());
    curl_easy_setopt(handle, CURLOPT_HEADERFUNCTION, TakeReply);
    curl_easy_setopt(handle, CURLOPT_HEADERDATA, &reply);
    curl_easy_setopt(handle, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(handle, CURLOPT_XFERINFOFUNCTION, EndWhenStopped);
    curl_easy_setopt(handle, CURLOPT_XFERINFODATA, &stop);
    const Utf8Locale letters;  // for addresses such as "info@bücher.example"
    const CURLcode result = curl_easy_perform(handle);
    curl_easy_reset(handle);  // the handle outlives the data that its options point to
    return result;
}

MailClient::MailClient(MailServer server) : state_(new State{.server = std::move(server)}) {
    if (!state_->easy) throw std::bad_alloc();
}

MailClient::~MailClient() = default;

void MailClient::Send(const Mail& mail, std::chrono::milliseconds timeout, const std::stop_token& stop) {
    for (const std::string& address : {mail.from, mail.to})
        if (!IsMailAddress(address))
            base::ThrowInvalid("this is no mail address: " + address,
                               base::Because("mail_address").With("value", address));
    const auto end = std::chrono::steady_clock::now() + timeout;
    std::string reply;
    const auto send = [&] {
        reply.clear();
        const auto left = end - std::chrono::steady_clock::now();
        return state_->Try(mail, std::chrono::duration_cast<std::chrono::milliseconds>(left), stop, reply);
    };
    CURLcode result = send();
    const std::string& other_user = state_->server.otherUser;
    if (result == CURLE_LOGIN_DENIED && !other_user.empty() && other_user != state_->user) {
        state_->user = other_user;
        result = send();
    }
    if (result == CURLE_USE_SSL_FAILED && !state_->lacksTls) {
        // The server offers no encryption: some of a company's own network take mails without a login.
        state_->lacksTls = true;
        result = send();
        if (result != CURLE_OK && !reply.empty())
            base::ThrowInternal(
                "the mail server offers no encryption, so the password was not sent, and it refused the mail: " +
                    base::ToUtf8(reply),
                base::Because("mail_unencrypted"));
    }
    if (result != CURLE_OK)
        Fail(result, state_->server, *state_->words ? state_->words : curl_easy_strerror(result), reply);
}

}  // namespace http
