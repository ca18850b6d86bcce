/*
 * Looks up the variable's declaration on each run of the node and then either stores a value for
 * the current execution or gives the one in force. The declaration supplies the type, which both
 * ways check, and the value to fall back on while the execution has set none.
 */
#include <fmt/format.h>

#include "engine/number.h"
#include "nodes/nodes.h"
#include "runs/bundle.h"
#include "runs/kept/local_variables.h"

namespace nodes {
namespace {

// Reads or sets a variable that the workflow declares. Each run has a value of its own.
class LocalVariable final : public engine::BaseApp {
public:
    LocalVariable(const engine::NodeSetup& setup, runs::LocalVariables& variables)
        : BaseApp(setup),
          operation_(Settings().Text("operation")),
          key_(Settings().Text("key")),
          value_(Settings().Text("value")),
          variables_(variables) {}

    engine::Outcome Run() override {
        const runs::Execution& record = Execution().Record();
        const auto declared = variables_.GetLocalVariableByUser(record.workflowId, key_, record.project);
        // A node can still name a variable whose declaration has been removed, so this is found
        // out when it runs and not in the constructor.
        if (!declared) return Fail(fmt::format("{} is not exist", key_), base::Because("gone").At("key"));
        return operation_ == "set" ? Set(*declared) : Get(*declared);
    }

private:
    engine::Outcome Set(const runs::LocalVariable& declared) {
        const bool is_number = declared.variableType == "number";
        // A number is checked and stored trimmed, so " 5 " is kept as "5". Blanks in other types
        // may matter and stay.
        std::string value = is_number ? Settings().Trimmed("value") : value_;
        if (is_number && !engine::ToNumber(value)) return NotOfType(value_, declared, "value");
        // The execution's uid makes this the value of one run; the declaration itself is left as
        // it is.
        SetVariable({.executionUid = Execution().Uid(),
                     .workflowId = declared.workflowId,
                     .user = declared.user,
                     .project = declared.project,
                     .variableName = declared.variableName,
                     .variableType = declared.variableType,
                     .variableValue = std::move(value)});
        return Done();
    }

    engine::Outcome Get(const runs::LocalVariable& declared) {
        // The lambda returns a string of its own, so nothing refers to the run's variables once
        // ReadRun is over.
        const std::string value = ReadRun([&](const runs::Run& run) {
            const auto set = run.Variables().find(declared.variableName);
            return set == run.Variables().end() ? declared.variableValue : set->second.variableValue;
        });
        // Values are kept as text whatever their type, so a number has to be converted before
        // other nodes can read it as one.
        if (declared.variableType != "number") return Done(json::Value(value));
        const std::optional<double> number = engine::ToNumber(value);
        return number ? Done(*number) : NotOfType(value, declared, "key");
    }

    // The setting is the one to blame: "value" when the node sets a wrong text, "key" when the
    // variable it reads already holds one.
    static engine::Outcome NotOfType(const std::string& value, const runs::LocalVariable& declared,
                                     std::string_view setting) {
        return Fail(fmt::format("{} is not {} format", value, declared.variableType),
                    base::Because("no_number").At(setting).With("value", value));
    }

    const std::string operation_;
    const std::string key_;
    const std::string value_;
    runs::LocalVariables& variables_;
};

}  // namespace

void AddLocalVariable(engine::Factory& factory, const Services& services) {
    factory.Add<LocalVariable>("local-variable", services.runs.localVariables);
}

}  // namespace nodes
