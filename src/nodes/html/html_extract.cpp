#include <fmt/format.h>
#include <re2/re2.h>

#include "base/text/utf8.h"
#include "engine/parameters/parameters.h"
#include "engine/parameters/path.h"
#include "http/client/client.h"
#include "nodes/html/html_search.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

constexpr auto kTimeLimit = std::chrono::seconds(60);
constexpr std::size_t kMaxShown = 1000;

// Makes a table of what it finds in a web page.
class HtmlExtract final : public engine::BaseApp {
public:
    HtmlExtract(const engine::NodeSetup& setup, http::Client& client) : BaseApp(setup), client_(client) {
        const std::string type = Settings().Text("type");
        if (type != "html" && type != "json" && type != "xml")
            Refuse("invalid type value, only html/json/xml is required");
        json::Value rules;
        try {
            rules = json::Parse(Settings().Text("extract"));
        } catch (const base::Error&) {
            RefuseRules("invalid extract json value");
        }
        if (!rules.is_object()) RefuseRules("invalid json format, map is required not array");
        for (const auto& [name, rule] : rules.get_object()) fields_.push_back(ReadRule(name, rule));
        if (Settings().Trimmed("url").empty()) Refuse("url should be set", base::Because("empty").At("url"));
    }

    engine::Outcome Run() override {
        const auto log = [this](std::string_view error) { Error(engine::ForLog(Node(), error)); };
        try {
            engine::Outcome outcome = Extract();
            if (outcome.kind == engine::Outcome::Kind::Failed) log(outcome.error);
            return outcome;
        } catch (const base::Error& error) {
            log(error.what());
            // Only the client's reasons name no setting.
            base::Reason reason = base::ReasonOf(error, base::Because("other").At("extract").Quoting(error.what()));
            if (reason.setting.empty()) reason.setting = "url";
            return Fail(error.what(), std::move(reason));
        }
    }

private:
    engine::Outcome Extract() {
        const std::string url = Settings().Trimmed("url");
        const auto end = std::chrono::steady_clock::now() + kTimeLimit;
        const http::Response response = client_.Send({.url = url, .timeLimit = kTimeLimit, .stop = StopToken()});
        if (response.status != 200)
            return Fail(fmt::format("{} status code=={}, not 200, response:{}", http::WithoutSecrets(url),
                                    response.status, base::ToUtf8(response.body.substr(0, kMaxShown))),
                        base::Because("status").At("url").With("status", std::to_string(response.status)));
        LookUp(response, end);

        std::optional<std::size_t> count;
        json::Object counts;
        for (const Field& field : fields_) {
            if (field.isConstant) continue;
            counts[field.name] = field.values.size();
            if (count.value_or(field.values.size()) != field.values.size())
                return Fail("the element size of fields is not equal:" + json::Text(counts),
                            base::Because("uneven").At("extract").Quoting(json::Text(counts)));
            count = field.values.size();
        }
        if (!count) return Done();
        json::Array rows;
        for (std::size_t row = 0; row < *count; ++row) {
            json::Object& object = rows.emplace_back(json::Object()).get_object();
            for (const Field& field : fields_) {
                const std::string& value = field.isConstant ? field.value : field.values[row];
                Count(field.name.size() + value.size());
                object[field.name] = value;
            }
        }
        return Done(std::move(rows));
    }

    struct Field {
        std::string name;
        bool isCss = false;
        std::string expression;
        std::string value;
        bool isConstant = false;
        std::vector<std::string> values;
    };

    [[noreturn]] void RefuseRules(const std::string& message) const {
        Refuse(message, base::Because("other").At("extract").Quoting(message));
    }

    Field ReadRule(std::string_view name, const json::Value& rule) const {
        if (!rule.is_object()) RefuseRules(fmt::format("invalid json format(key:{}), map is required not array", name));
        if (rule.get_object().size() != 2)
            RefuseRules("invalid map field count, (css,value) or (xpath,value) is required, " + json::Text(rule));
        Field field{.name = std::string(name)};
        for (const auto& [key, value] : rule.get_object()) {
            if (key == "value") {
                field.value = engine::TextOf(value);
            } else if (key == "css" || key == "xpath") {
                field.isCss = key == "css";
                field.expression = engine::TextOf(value);
            } else {
                RefuseRules(fmt::format("invalid key name:{}, only css and xpath is required, demo input: {} or {}",
                                        std::string_view(key), kCssExample, kXPathExample));
            }
        }
        const std::string& value = field.value;
        field.isConstant = value != "node()" && value != "." && value != "string(.)" && AttributeOf(value).empty();
        return field;
    }

    // "@href", "@data-id", "@rdf:about": the name after the sign.
    static std::string AttributeOf(const std::string& value) {
        static const re2::RE2 kAttribute(R"(^@([\w:][\w:.-]*))");
        std::string name;
        re2::RE2::PartialMatch(value, kAttribute, &name);
        return name;
    }

    void LookUp(const http::Response& page, std::chrono::steady_clock::time_point deadline) {
        std::vector<HtmlQuery> queries;
        for (const Field& field : fields_) {
            if (field.isConstant) continue;
            queries.push_back({.field = field.name,
                               .isCss = field.isCss,
                               .expression = field.expression,
                               .value = field.value,
                               .attribute = AttributeOf(field.value)});
        }
        auto found = SearchPage(page, Settings().Text("type"), queries, deadline, StopToken());
        auto next = found.begin();
        for (Field& field : fields_)
            if (!field.isConstant) field.values = std::move(*next++);
    }

    // The same text may come many times: that of nested elements, a name, a constant.
    void Count(std::size_t bytes) {
        bytes_ += bytes;
        CheckSizeOfValues(bytes_);
    }

    static constexpr std::string_view kCssExample =
        R"~({"url":{"css":".sidebar-reviews article .content-block a","value":"@href"},)~"
        R"~("title":{"css":".sidebar-reviews article .content-block","value":"string(.)"}})~";
    static constexpr std::string_view kXPathExample =
        R"~({"url":{"xpath":"//a","value":"@href"},"title":{"xpath":"//div","value":"string(.)"}})~";

    http::Client& client_;
    std::vector<Field> fields_;
    std::size_t bytes_ = 0;
};

}  // namespace

void AddHtmlExtract(engine::Factory& factory, const Services& services) {
    factory.Add<HtmlExtract>("html-extract", services.client);
}

}  // namespace nodes
