#include <fmt/format.h>
#include <re2/re2.h>

#include "base/error.h"
#include "engine/parameters/parameters.h"
#include "nodes/code/code_failure.h"
#include "nodes/code/filled_code.h"
#include "nodes/nodes.h"
#include "scripts/bundle.h"
#include "scripts/runner.h"

namespace nodes {
namespace {

// Whether a piece stands for itself, or is compared with what the author has written out: "not X and ...", "X == 'on'".
bool StandsAlone(const std::vector<workflows::Template::Piece>& pieces, std::size_t at) {
    static const RE2 before(R"((?s)(.*(\(|\b(not|and|or)\b))?\s*["']?)");
    static const RE2 after(R"((?s)["']?\s*([=~]=\s*(\w+|-?[\d.]+|"[^"]*"|'[^']*')\s*)?((\)|(and|or)\b).*)?)");
    return (at == 0 || RE2::FullMatch(pieces[at - 1].text, before)) &&
           (at + 1 == pieces.size() || RE2::FullMatch(pieces[at + 1].text, after));
}

// One expression in Lua that is true or false.
class Condition final : public engine::BaseApp {
public:
    Condition(const engine::NodeSetup& setup, scripts::Runner& runner) : BaseApp(setup), runner_(runner) {
        if (engine::Settings(Node().parameters).Text("expr").empty())
            Refuse("expr should be set", base::Because("empty").At("expr"));
    }

    void BeforeRun() override {
        const workflows::Template* const written = engine::TemplateOf(Node(), "expr");
        if (written && engine::ReadsEnvironment(*written)) NeedVariables(*written);
    }

    engine::Outcome Run() override {
        try {
            const bool holds = runner_.Holds(Expression(), StopToken());
            return Follow(holds ? "true" : "false", holds);
        } catch (const base::Error& error) {
            Error("DoString error:" + std::string(engine::ForLog(Node(), error.what())));
            return Fail(error.what(), CodeFailure(error.what(), "expr", false), false);
        }
    }

private:
    // Nobody may pass by a secret that is gone.
    void NeedVariables(const workflows::Template& written) const {
        const std::vector<engine::Found> values = FoundValuesOf(written);
        auto value = values.begin();
        for (std::size_t at = 0; at < written.pieces.size(); ++at) {
            if (!written.pieces[at].isExpression) continue;
            const std::string_view name = engine::MissingVariable(written.pieces[at], *value++);
            if (!name.empty() && !StandsAlone(written.pieces, at))
                base::ThrowInvalid(fmt::format("the variable {} is missing or empty", name),
                                   base::Because("no_variable").At("expr").With("name", name));
        }
    }

    // Values may come from any caller, so none becomes code, not even one that is the whole expression.
    std::string Expression() const {
        const workflows::Template* written = engine::TemplateOf(Node(), "expr");
        return written ? FilledCondition(*written, ValuesOf(*written)) : Settings().Text("expr");
    }

    scripts::Runner& runner_;
};

}  // namespace

void AddCondition(engine::Factory& factory, const Services& services) {
    factory.Add<Condition>("condition", services.scripts.runner);
}

}  // namespace nodes
