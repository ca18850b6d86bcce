/*
 * Runs whole conversations against a local peer that plays the providers, and tests the splitting
 * of think blocks by itself. A test sets the peer's next reply, calls Complete, and then looks at
 * the completion or the error and often at the question that the peer received. Where no reply is
 * set, the peer answers with the user's own words. The cases cover tool turns, broken and refused
 * answers, cancellation, options that a model refuses, the choice of a model, and images.
 */
#include "ai/models/completions.h"

#include <gtest/gtest.h>

#include <thread>

#include "accounts/credentials/credentials.h"
#include "ai/models/llm_settings.h"
#include "ai/models/model_error.h"
#include "ai/models/protocols/think_block.h"
#include "ai/models/test_models.h"
#include "ai/schema.h"
#include "state/bundle.h"
#include "storage/test_database.h"

namespace ai {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// The order of the members matters: each is built from those above it, and they are destroyed in
// reverse. The constructor changes flag_ after completions_ was built, which works because
// Completions keeps a reference and looks up the address at each call.
class CompletionsTest : public testing::Test {
protected:
    CompletionsTest() {
        databases_.Main().Prepare(Tables());
        peer_.Redirect(flag_);
    }

    // The key is derived from the provider's name, as in "openai-key", and the model stays "auto".
    // A test that needs another key or model sets it afterwards.
    Request Ask(const std::string& provider, std::vector<Message> messages = {{"user", "Weather?"}}) {
        return {.project = "p", .provider = provider, .apiKey = provider + "-key", .messages = std::move(messages)};
    }
    // What the peer received last. After a retry this is the repeated request, not the refused
    // one.
    json::Object LastQuestion() { return peer_.Questions().back().get_object(); }

    config::CmdFlag flag_;
    TestModels peer_;
    storage::TestDatabase home_;
    storage::Databases databases_{home_.Open()};
    state::Bundle state_;
    accounts::Credentials credentials_{databases_, *state_.locks, flag_};
    LLMSettings settings_{databases_, credentials_};
    http::Client client_;
    Completions completions_{client_, settings_, flag_};
};

// The schema is sparse on purpose of the test data: it gives neither a type for the whole nor
// items for the array.
const ToolSchema kWeather = {"weather", "Tells the weather",
                             json::Parse(R"({"properties": {"days": {"type": "array"}}})").get_object()};

// The peer refuses a request that its provider would refuse, so the second one proves that everything went back.
TEST_F(CompletionsTest, AToolTurnWorksWithEveryProvider) {
    for (const Provider& provider : Providers()) {
        // Ollama has a test of its own below.
        if (provider.protocol == "ollama") continue;
        SCOPED_TRACE(provider.key);
        std::string text, reasoning;
        Request request = Ask(provider.key, {{"system", ""}, {"system", "Be kind."}, {"user", "Weather?"}});
        // Without any default, "auto" would fail before a request is made.
        if (provider.defaultModel.empty()) request.model = "my-model";
        request.tools = {kWeather};
        request.thinking = true;
        request.temperature = 0.5;
        request.onText = [&](std::string_view piece) { text += piece; };
        request.onReasoning = [&](std::string_view piece) { reasoning += piece; };
        // The second call's arguments are no JSON, and texts and reasoning hold characters of
        // several bytes.
        peer_.Reply(json::Parse(R"({"reasoning": "Köln 天气?", "text": "Ich schaue nach: 好.", "bytes": 7,
            "calls": [{"name": "weather", "args": {"city": "Köln"}}, {"name": "weather", "args": "{broken"}],
            "usage": {"prompt": 100, "completion": 20, "cached": 64}})"));
        // Whole arguments can't be broken.
        const bool is_whole = provider.protocol == "gemini";
        const Completion answer = completions_.Complete(request);
        EXPECT_EQ(text, "Ich schaue nach: 好.");
        EXPECT_EQ(answer.text, text);
        EXPECT_EQ(reasoning, "Köln 天气?");
        EXPECT_EQ(answer.stopReason, "tool_calls");
        ASSERT_EQ(answer.toolCalls.size(), 2u);
        EXPECT_EQ(answer.toolCalls[0].args, (json::Object{{"city", "Köln"}}));
        // Unreadable arguments must not end the turn: they come out empty, with something in
        // `unreadable` to tell them from a call without arguments.
        EXPECT_TRUE(is_whole || answer.toolCalls[1].args.empty());
        EXPECT_EQ(answer.toolCalls[0].unreadable, "");
        EXPECT_TRUE(is_whole || !answer.toolCalls[1].unreadable.empty());
        // Both calls name the same tool, so only the ids can tell which result belongs to which
        // call.
        EXPECT_NE(answer.toolCalls[0].id, answer.toolCalls[1].id);
        // The total is the sum of the two counts, 100 + 20. The 64 cached tokens are not added to
        // it.
        EXPECT_EQ(json::Text(json::ToValue(answer.usage)),
                  R"({"prompt_tokens":100,"completion_tokens":20,"total_tokens":120,"cached_tokens":64,)"
                  R"("finish_reason":"tool_calls"})");

        // The answer goes back as the assistant's message, followed by one result for each call
        // under that call's id.
        request.messages.push_back(answer.AsMessage());
        for (const FunctionCall& call : answer.toolCalls)
            request.messages.push_back({"tool", "sunny", {}, {}, call.id, call.name});
        EXPECT_EQ(completions_.Complete(request).text, "You said: Weather?");
        // The request holds six messages by now: two from the system, of which the first is empty,
        // one from the user, the answer and two results. Five are expected at the peer.
        EXPECT_EQ(LastQuestion()["messages"].get_array().size(), 5u);
        // Another provider gets the same conversation without the reasoning that it can't read.
        Request other = request;
        // Gemini's conversation goes on with deepseek, all others go on with gemini, so that the
        // provider changes in each round.
        other.provider = provider.key == "gemini" ? "deepseek" : "gemini";
        other.apiKey = other.provider + "-key";
        // The model is reset, since a name such as "my-model" belongs to the first provider.
        other.model = "auto";
        EXPECT_EQ(completions_.Complete(other).text, "You said: Weather?");
    }
}

// Covers reasoning, a text of mixed scripts and an answer that was cut for its length, all through
// Ollama's protocol.
TEST_F(CompletionsTest, OllamaAnswersWithReasoning) {
    Request request = Ask("ollama", {{"user", "Hi", {"data:image/png;base64,aGk="}}});
    request.model = "llama3";
    request.thinking = true;
    std::string reasoning;
    request.onReasoning = [&](std::string_view piece) { reasoning += piece; };
    peer_.Reply(json::Parse(R"({"reasoning": "hm, hm", "text": "Hello 你好", "stop": "length", "bytes": 5})"));
    const Completion answer = completions_.Complete(request);
    EXPECT_EQ(answer.text, "Hello 你好");
    EXPECT_EQ(reasoning, "hm, hm");
    EXPECT_EQ(answer.stopReason, "length");
    request.tools = {kWeather};
    // With tools the same request has to fail, rather than be answered as if no tools had been
    // asked for.
    EXPECT_THROW(completions_.Complete(request), base::Error);
}

// Two replies fail by their status before any text, three in the middle of a text. In each case
// Complete must throw, even though half of an answer may already have reached the caller. A status
// of -1 and a null code mean that this value isn't compared.
TEST_F(CompletionsTest, NoFailureLooksLikeAnAnswer) {
    const struct {
        const char* reply;
        ModelError::Kind kind;
        int status;
        const char* code;
        const char* text;
    } cases[] = {
        {R"({"status": 429, "error": "Rate limit reached"})", ModelError::Kind::Refused, 429, "model_limit",
         "\": 429 {"},
        {R"({"status": 503, "error": "busy"})", ModelError::Kind::Refused, 503, "model_down", "\": 503 {"},
        {R"({"text": "one two three", "breakAfter": 3})", ModelError::Kind::Connection, 0, "model_broken", ""},
        {R"({"text": "one two three", "endAfter": 3})", ModelError::Kind::Connection, 0, "model_broken",
         "unexpected EOF"},
        {R"({"text": "one two three", "errorAfter": 3})", ModelError::Kind::Refused, -1, nullptr, "overloaded"},
    };
    for (const char* provider : {"openai", "anthropic", "gemini", "ollama"})
        for (const auto& each : cases) {
            SCOPED_TRACE(std::string(provider) + " " + each.reply);
            Request request = Ask(provider);
            // A fixed name keeps the choice of a model out of this test.
            request.model = "m";
            peer_.Reply(json::Parse(each.reply));
            try {
                completions_.Complete(request);
                ADD_FAILURE() << "this looks like an answer";
            } catch (const ModelError& error) {
                EXPECT_EQ(error.GetKind(), each.kind) << error.what();
                if (each.status >= 0) {
                    EXPECT_EQ(error.Status(), each.status);
                }
                if (each.code) {
                    EXPECT_EQ(error.Why().code, each.code) << error.what();
                }
                EXPECT_NE(std::string(error.what()).find(each.text), std::string::npos) << error.what();
            }
        }
}

// In one round only the key is wrong, in the other only the model, so that each error code has a
// single cause.
TEST_F(CompletionsTest, AWrongKeyOrModelIsNamedWithoutTheKey) {
    for (const char* provider : {"openai", "anthropic", "gemini"})
        for (const bool is_key : {true, false}) {
            Request request = Ask(provider);
            request.model = is_key ? "m" : "no-such-model";
            if (is_key) request.apiKey = "planted-secret";
            try {
                completions_.Complete(request);
                ADD_FAILURE() << "nothing was refused";
            } catch (const ModelError& error) {
                EXPECT_EQ(error.Why().code, is_key ? "model_key" : "model_name") << error.what();
                // Part of the key is enough to fail, so a shortened key in the message would be
                // noticed too.
                EXPECT_EQ(std::string(error.what()).find("planted"), std::string::npos) << error.what();
            }
        }
}

// Goes through replies that are no proper stream. Those that hold an answer must give it once and
// whole; the others must end in an error that quotes them.
TEST_F(CompletionsTest, AnAnswerThatIsNoStreamIsTakenWholeOrQuoted) {
    Request request = Ask("custom", {{"user", "One?"}, {"user", "Two?"}});
    request.model = "m";
    peer_.Reply({{"raw", R"({"choices": [{"message": {"content": "Whole."}, "finish_reason": "stop"}]})"}});
    EXPECT_EQ(completions_.Complete(request).text, "Whole.");
    EXPECT_EQ(LastQuestion()["messages"].get_array().size(), 1u) << "two questions in a row";
    // Some end a stream by repeating all of it.
    peer_.Reply({{"raw", R"(data: {"choices": [{"delta": {"content": [{"type": "text", "text": "Part."}]}}]})"
                         "\n\n"
                         R"(data: {"choices": [{"message": {"content": "Part."}, "finish_reason": "stop"}]})"}});
    // The repeated text must not be added to the first, which would give "Part.Part.".
    EXPECT_EQ(completions_.Complete(request).text, "Part.");
    // What follows the end may be cut off.
    peer_.Reply({{"raw", R"(data: {"choices": [{"delta": {"content": "Said."}, "finish_reason": "stop"}]})"
                         "\n\ndata: {\"usage\": {\"pro\n\ndata: [DONE]\n\n"}});
    // The finish reason completes the answer, so TakeEvent passes over the broken event after it.
    // Before that point the same event would end the request as broken off.
    EXPECT_EQ(completions_.Complete(request).text, "Said.");

    const struct {
        json::Object reply;
        const char* code;
        const char* text;
        // Used by the rows that name no key of their own.
        const char* key = "k";
    } cases[] = {
        {{{"raw", "<h1>Sign in</h1>"}}, "model_address", "<h1>"},
        {{{"raw", R"({"base_resp": {"status_msg": "login fail"}})"}}, "model_refused", "login fail"},
        // A key that is part of its own mask, and one that is written in two ways.
        {{{"status", 400}, {"error", "API key not valid: *"}}, "model_key", "valid: ***\"", "*"},
        {{{"raw", R"({"message": "Unknown: a\/b"})"}}, "model_refused", "Unknown: ***\"", "a/b"},
    };
    for (const auto& each : cases) {
        request.apiKey = each.key;
        peer_.Reply(each.reply);
        try {
            completions_.Complete(request);
            ADD_FAILURE() << each.text << " looks like an answer";
        } catch (const ModelError& error) {
            EXPECT_EQ(error.Why().code, each.code) << error.what();
            EXPECT_NE(std::string(error.what()).find(each.text), std::string::npos) << error.what();
        }
    }
}

// The peer falls silent in the middle of its text, and the request is ended in three ways: from
// another thread, by the clock, and by the caller's own exception.
TEST_F(CompletionsTest, AStopADeadlineAndTheCallerEndASilentAnswer) {
    const char* const kSilent = R"({"text": "one two three", "stallAfter": 4})";
    const auto began = Clock::now();
    std::stop_source stop;
    Request request = Ask("openai");
    request.stop = stop.get_token();
    peer_.Reply(json::Parse(kSilent));
    // Waits a little, so that the stop arrives while Complete is blocked.
    std::jthread stopper([&] {
        std::this_thread::sleep_for(200ms);
        stop.request_stop();
    });
    const auto kind_of = [&](const Request& request) {
        try {
            completions_.Complete(request);
        } catch (const ModelError& error) {
            return error.GetKind();
        }
        // Reached only when nothing was thrown. It differs from the expected kind, so a missing
        // failure is noticed.
        return ModelError::Kind::Refused;
    };
    EXPECT_EQ(kind_of(request), ModelError::Kind::Canceled);

    // The old token stays stopped for good and would cancel the next request by itself, hiding
    // whether the deadline works.
    request.stop = {};
    request.deadline = Clock::now() + 200ms;
    peer_.Reply(json::Parse(kSilent));
    EXPECT_EQ(kind_of(request), ModelError::Kind::Canceled);

    // This deadline has passed and must go for the same reason.
    request.deadline = {};
    // Thrown from within the stream on the first piece. Run keeps this exception and throws it
    // again, so the caller sees its own error with its own text.
    request.onText = [](std::string_view) { base::ThrowInvalid("enough"); };
    peer_.Reply(json::Parse(kSilent));
    try {
        completions_.Complete(request);
        ADD_FAILURE() << "the caller's own failure is lost";
    } catch (const base::Error& error) {
        EXPECT_STREQ(error.what(), "enough");
    }
    // Far below the idle limit of 120 s, so none of the three endings can have come from that
    // limit.
    EXPECT_LT(Clock::now() - began, 10s);
}

TEST_F(CompletionsTest, AnOptionThatAModelRefusesIsLeftOut) {
    Request request = Ask("ollama");
    request.model = "plain";
    request.thinking = true;
    // The first time the option is dropped after a refusal, the second time the remembered refusal
    // applies from the start. Both must end in the same answer.
    for (int time = 0; time < 2; ++time) {
        EXPECT_EQ(completions_.Complete(request).text, "You said: Weather?");
        EXPECT_FALSE(LastQuestion()["body"].get_object().contains("think"));
    }
    request = Ask("glm");
    request.model = "fixed";
    request.temperature = 0.7;
    EXPECT_EQ(completions_.Complete(request).text, "You said: Weather?");
    // Leaving out one option must not take others with it: the field for thinking still has to be
    // there.
    EXPECT_TRUE(LastQuestion()["body"].get_object().contains("thinking"));
}

// The stored call has no reasoning, so LacksReasoning holds for the first conversation. Thinking
// is dropped for that request alone and isn't remembered, and the fresh conversation with the same
// model must be sent with it again.
TEST_F(CompletionsTest, ATaskThatHasLostItsReasoningDoesNotEndThatOfOthers) {
    Message call{"assistant", ""};
    call.toolCalls = {{"1", "weather", {}}};
    Message result{"tool", "Rain"};
    result.toolCallId = "1";
    Request request = Ask("anthropic", {{"user", "Weather?"}, call, result});
    request.tools = {kWeather};
    request.thinking = true;
    EXPECT_FALSE(completions_.Complete(request).text.empty());
    EXPECT_FALSE(LastQuestion()["thinking"].as_bool());
    request.messages = {{"user", "Weather?"}};
    completions_.Complete(request);
    EXPECT_TRUE(LastQuestion()["thinking"].as_bool());
}

// The project has its own models for one provider, but none for images. The rows then show the
// order of the choice: its own default, its own fast model, and for an image the provider's vision
// model, even though `fast` is set and the project has a default. A model named in the request
// beats them all.
TEST_F(CompletionsTest, AutoTakesTheModelThatFits) {
    LLMProvider own;
    own.provider = "qwen";
    own.defaultModel = "mine";
    own.fastModel = "mine-fast";
    own.maxOutputTokens = 77;
    settings_.ModifyLLMSetting("p", {own});
    const std::vector<Message> image = {{"user", "What is it?", {"data:image/png;base64,aGk="}}};
    const struct {
        const char* provider;
        const char* model;
        bool fast;
        bool withImage;
        const char* chosen;
    } cases[] = {{"qwen", "Auto", false, false, "mine"},
                 {"qwen", "", true, false, "mine-fast"},
                 {"qwen", "", true, true, "qwen3-vl-plus"},
                 {"qwen", "other", true, true, "other"},
                 {"kimi", "auto", false, true, "kimi-k3"},
                 {"glm", "auto", true, false, "glm-4.7-flash"},
                 {"doubao", "", true, false, "doubao-seed-2-1-pro-260628"}};
    for (const auto& each : cases) {
        Request request = each.withImage ? Ask(each.provider, image) : Ask(each.provider);
        request.model = each.model;
        request.fast = each.fast;
        completions_.Complete(request);
        const json::Object question = LastQuestion();
        EXPECT_EQ(question.at("model"), each.chosen) << each.provider;
        // Only qwen has a limit of output tokens in its settings, and without one the field must
        // not be sent.
        EXPECT_EQ(question.at("body").get_object().contains("max_tokens"), each.provider == std::string("qwen"));
    }
    // This provider has no default model and the project has chosen none, so the call fails before
    // anything is sent.
    EXPECT_THROW(completions_.Complete(Ask("custom")), base::Failure);
}

// OpenAI's protocol passes an address on as it stands, so the peer must see both images unchanged.
// For the other two the server would have to load the picture itself.
TEST_F(CompletionsTest, OnlyThoseWhoTakeNoAddressMakeTheServerFetchAnImage) {
    const std::string image = "data:image/png;base64,aGk=";
    completions_.Complete(Ask("openai", {{"user", "What is it?", {image, peer_.Picture()}}}));
    EXPECT_EQ(LastQuestion()["messages"].get_array().front().at("images"), (json::Array{image, peer_.Picture()}));
    // Gemini's image arrives with its type, Ollama's as the bare base64 text without the prefix.
    for (const auto& [provider, expected] : {std::pair("gemini", image), std::pair("ollama", std::string("aGk="))}) {
        Request request = Ask(provider, {{"user", "What is it?", {image}}});
        request.model = "llama3";
        completions_.Complete(request);
        EXPECT_EQ(LastQuestion()["messages"].get_array().front().at("images"), json::Array{json::Value(expected)});
        // It lies on this very machine.
        request.messages[0].images = {peer_.Picture()};
        try {
            completions_.Complete(request);
            ADD_FAILURE() << provider;
        } catch (const base::Failure& failure) {
            // The server must not be led to fetch from its own machine. The refusal comes from
            // loading the image, before the model is asked.
            EXPECT_EQ(failure.Why().code, "inner_image");
        }
    }
}

// Only a block at the very beginning counts as reasoning, with or without blanks before it. A
// closing tag later on is plain text, a block that is never closed is reasoning to its end, and a
// mere beginning of the tag turns out to be text once the stream ends.
TEST(ThinkBlockTest, ALeadingBlockIsNoTextWhereverItIsCut) {
    const struct {
        std::string given;
        std::string text;
        std::string reasoning;
    } cases[] = {
        {"<think>a < b</think>\n\nYes</think>", "Yes</think>", "a < b"},
        {"\n<think>cut of", "", "cut of"},
        {"<thing> no tag", "<thing> no tag", ""},
        {"Say <think>", "Say <think>", ""},
        {"<thi", "<thi", ""},
    };
    for (const auto& each : cases)
        for (std::size_t cut = 0; cut <= each.given.size(); ++cut) {
            std::string text, reasoning;
            ThinkBlock block([&](std::string_view piece) { text += piece; },
                             [&](std::string_view piece) { reasoning += piece; });
            block.Add(std::string_view(each.given).substr(0, cut));
            block.Add(std::string_view(each.given).substr(cut));
            // Without the end, a text such as "<thi" could still become a tag.
            block.End();
            EXPECT_EQ(text, each.text) << cut;
            EXPECT_EQ(reasoning, each.reasoning) << cut;
        }
}

}  // namespace
}  // namespace ai
