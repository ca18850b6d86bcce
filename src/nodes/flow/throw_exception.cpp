/*
 * Reports the author's words in two forms: a JSON text with name and content apart, escaped for
 * HTML, and a reason that quotes them as one line.
 */
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Fails its branch with a message from the workflow's author.
class ThrowException final : public engine::BaseApp {
public:
    explicit ThrowException(const engine::NodeSetup& setup)
        : BaseApp(setup), name_(Settings().Text("name")), content_(Settings().Text("content")) {}

    engine::Outcome Run() override {
        // The colon needs words on both sides: "Late" and "no reply" give "Late: no reply", but
        // "Late" alone stays "Late".
        const std::string words = name_ + (name_.empty() || content_.empty() ? "" : ": ") + content_;
        return Fail(json::Text({{"name", name_}, {"content", content_}}, json::Escape::Html),
                    base::Because("raised").Quoting(words));
    }

private:
    const std::string name_;
    const std::string content_;
};

}  // namespace

void AddThrowException(engine::Factory& factory, const Services&) { factory.Add<ThrowException>("throw-exception"); }

}  // namespace nodes
