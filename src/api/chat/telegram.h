#pragma once

namespace chat {
class TelegramBots;
}

namespace api {

class Routes;

// Where Telegram delivers what people write to the bots that have a webhook here.
class TelegramApi {
public:
    explicit TelegramApi(chat::TelegramBots& bots) : bots_(bots) {}

    void Register(Routes& routes);

private:
    chat::TelegramBots& bots_;
};

}  // namespace api
