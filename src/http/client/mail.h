#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace http {

struct MailServer {
    std::string host;
    int port = 25;
    std::string user;       // empty: it sends without logging in
    std::string otherUser;  // tried when the server refuses the login of the first
    std::string password;
};

struct Mail {
    struct Attachment {
        std::string name;            // as the reader sees it
        std::filesystem::path file;  // read while the mail is sent
    };

    std::string senderName;
    std::string from;  // addresses alone: "ada@example.com"
    std::string to;
    std::string subject;
    std::string html;
    std::string text;  // the same for readers without HTML
    std::vector<Attachment> attachments;
};

// Whether a text is one mail address and nothing else.
bool IsMailAddress(std::string_view text);

// Sends mails through one server by SMTP, one after another over one connection. On port 465 that is encrypted from its
// first byte, on any other as soon as the server offers it. The password never travels unencrypted, except to this
// machine.
class MailClient {
public:
    explicit MailClient(MailServer server);
    ~MailClient();

    // Blocks. Throws Error when the server hasn't accepted the mail, with the server's words and a Reason; "timeout"
    // when it has taken too long.
    void Send(const Mail& mail, std::chrono::milliseconds timeout, const std::stop_token& stop);

private:
    struct State;
    const std::unique_ptr<State> state_;
};

}  // namespace http
