/*
 * Serves two kinds of variables: those of a project, and those that a workflow declares, whose
 * values in a run can be shown beside them. Creating either kind passes through CheckKey and
 * CheckValue before anything is stored. Saves of project variables also go through VersionedSave
 * under one name per project, so that creating and modifying take turns. The lists mask values for
 * callers who may not write, and do so before the values are copied or go into a version.
 */
#include "api/accounts/variables.h"

#include <algorithm>

#include "accounts/projects/env_vars.h"
#include "api/frame/masking.h"
#include "api/frame/routes.h"
#include "base/reason.h"
#include "base/text/values.h"
#include "engine/number.h"
#include "runs/kept/local_variables.h"
#include "workflows/workflows.h"

namespace api {

namespace {

using base::codes::kInvalidParams;
using base::codes::kNotExist;
using base::codes::kPermissionDenied;

struct NewVariable {
    static constexpr TextMember kTexts[] = {{"key", TextKind::Name}};

    std::string key;
    std::string value;
    std::string type;
};
BOOST_DESCRIBE_STRUCT(NewVariable, (), (key, value, type))

struct NewValue {
    std::string key;
    std::string value;
};
BOOST_DESCRIBE_STRUCT(NewValue, (), (key, value))

struct VariableList {
    std::int64_t limit = 0;
    std::int64_t offset = 0;
    std::string keyword;
};
BOOST_DESCRIBE_STRUCT(VariableList, (), (limit, offset, keyword))

struct VariableKeys {
    std::vector<std::string> keys;
};
BOOST_DESCRIBE_STRUCT(VariableKeys, (), (keys))

struct NewDeclaration {
    static constexpr TextMember kTexts[] = {{"key", TextKind::Name}};

    std::int64_t workflowId = 0;
    std::string key;
    std::string value;
    std::string type;
};
BOOST_DESCRIBE_STRUCT(NewDeclaration, (), (workflowId, key, value, type))

struct DeclarationList {
    std::int64_t workflowId = 0;
    std::string executionUid;  // shows the values that this run holds
};
BOOST_DESCRIBE_STRUCT(DeclarationList, (), (workflowId, executionUid))

struct WorkflowVariables {
    std::int64_t workflowId = 0;
};
BOOST_DESCRIBE_STRUCT(WorkflowVariables, (), (workflowId))

struct NameAndType {
    std::string variableName;
    std::string variableType;
};
BOOST_DESCRIBE_STRUCT(NameAndType, (), (variableName, variableType))

struct DeclarationKeys {
    std::int64_t workflowId = 0;
    std::vector<std::string> keys;
};
BOOST_DESCRIBE_STRUCT(DeclarationKeys, (), (workflowId, keys))

// Names are used in expressions: ASCII letters, digits and "_", two at least, and no digit first.
void CheckKey(const Caller& caller, const std::string& key) {
    // Plain comparisons keep this to ASCII, whatever the locale; the bytes of other UTF-8
    // characters fail them.
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    const auto is_word = [&](char c) {
        return is_digit(c) || c == '_' || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
    };
    // The size comes first, as front() needs a key that isn't empty. "a" and "1a" are refused,
    // "_1" and "ab" pass.
    if (key.size() < 2 || is_digit(key.front()) || !std::ranges::all_of(key, is_word))
        throw caller.Refusal(kInvalidParams, "invalid_local_variable_notice");
}

// Only the type "number" is checked; a value of another type passes as it is.
void CheckValue(const Caller& caller, const std::string& type, const std::string& value) {
    if (type != "number" || engine::ToNumber(value)) return;
    // The value, which may hold anything, is filled in last.
    std::string text = caller.Text("value_is_not_type_notice");
    // The type goes into the last "%s" and the value into the one before it. With "%s is not %s",
    // "number" and "abc", the text becomes "%s is not number" and then "abc is not number". A "%s"
    // inside the value is never filled, and a text without places stays unchanged.
    for (const std::string& part : {type, value})
        if (const std::size_t place = text.rfind("%s"); place != std::string::npos) text.replace(place, 2, part);
    throw base::Error(kInvalidParams, text);
}

// The shape of a modify request, so that the versions from the list and those of a save are made
// from the same members. The type is left out, as modifying can't change it.
NewValue ValueOf(const accounts::EnvVariable& variable) { return {variable.key, variable.value}; }

// One name for all variables of a project, so a create and a modify of the same key can't run past
// each other.
std::string TurnOf(const Caller& caller) { return "env variables/" + caller.project; }

// An empty list is refused here, so that the deletes aren't called without a key.
void CheckKeys(const Caller& caller, const std::vector<std::string>& keys) {
    if (keys.empty()) throw caller.Refusal(kInvalidParams, "invalid_request_param");
}

}  // namespace

void VariableApi::Register(Routes& routes) {
    RegisterEnvVariables(routes);
    RegisterLocalVariables(routes);
}

void VariableApi::RegisterEnvVariables(Routes& routes) {
    routes.Post("/env_variable/create", Right::Write,
                [this](const Caller& caller, const NewVariable& request, const VersionedSave& save) {
                    CheckKey(caller, request.key);
                    CheckValue(caller, request.type, request.value);
                    // Held in a variable to the end of the handler, so the turn covers the write
                    // below.
                    const auto turn = save.Turn(TurnOf(caller));  // it replaces the value of one that is there
                    env_vars_.AddEnvVariable({.user = caller.user,
                                              .project = caller.project,
                                              .key = request.key,
                                              .type = request.type,
                                              .value = request.value});
                    return Ok();
                });

    routes.Post("/env_variable/modify", Right::Write,
                [this](const Caller& caller, const NewValue& request, const VersionedSave& save) {
                    CheckKey(caller, request.key);
                    // Used twice: first to learn the stored type, then within Replace to read the
                    // current content, which may have changed or gone by then.
                    const auto find = [&] {
                        auto variable = env_vars_.GetEnvVariableByUser(request.key, caller.project);
                        if (!variable) base::ThrowInvalid(std::string(kNotExist), base::OnPages("error.not_exist"));
                        return *std::move(variable);
                    };
                    accounts::EnvVariable variable = find();
                    // The request has no type, so the new value is checked against the stored one.
                    CheckValue(caller, variable.type, request.value);
                    variable.value = request.value;
                    return Ok(save.Replace(
                        TurnOf(caller), request, [&] { return ValueOf(find()); },
                        [&] {
                            // False means that there was nothing to update, which is reported like
                            // a key that isn't found.
                            if (!env_vars_.UpdateEnvVariable(variable))
                                base::ThrowInvalid(std::string(kNotExist), base::OnPages("error.not_exist"));
                        }));
                });

    routes.Post("/env_variable/list", Right::Read, [this](const Caller& caller, const VariableList& request) {
        auto page = env_vars_.GetAllEnvVariableList(caller.project, std::string(base::Trim(request.keyword)),
                                                    request.limit, request.offset);
        std::vector<json::Object> list;
        for (accounts::EnvVariable& variable : page.list) {
            // With the digest, a reader could try out guesses.
            if (!caller.MayWrite()) Mask(variable.value);
            // Made after masking, so for a reader the version comes from the masked value as well.
            list.push_back(WithVersion(variable, ValueOf(variable)));
        }
        return List(page.total, list);
    });

    routes.Post("/env_variable/delete", Right::Write, [this](const Caller& caller, const VariableKeys& request) {
        CheckKeys(caller, request.keys);
        env_vars_.DeleteEnvVariables(caller.project, request.keys);
        return Ok();
    });
}

void VariableApi::RegisterLocalVariables(Routes& routes) {
    routes.Post("/local_variable/create", Right::Write, [this](const Caller& caller, const NewDeclaration& request) {
        // A workflow that hasn't been saved has no id yet, so there is nothing to attach the
        // variable to.
        if (request.workflowId <= 0) throw caller.Refusal(kInvalidParams, "save_workflow_first_notice");
        CheckKey(caller, request.key);
        CheckValue(caller, request.type, request.value);
        // The id comes from the request and may name a workflow of another project. An empty
        // project means that there is no such workflow.
        const std::string project = workflows_.GetWorkflowProjectById(request.workflowId);
        if (project.empty()) throw base::Error(kNotExist);
        if (project != caller.project) throw base::Error(kPermissionDenied);
        local_variables_.AddLocalVariable({.workflowId = request.workflowId,
                                           .user = caller.user,
                                           .project = caller.project,
                                           .variableName = request.key,
                                           .variableType = request.type,
                                           .variableValue = request.value});
        return Ok();
    });

    routes.Post("/local_variable/list", Right::Read, [this](const Caller& caller, const DeclarationList& request) {
        std::int64_t workflow_id = request.workflowId;
        std::vector<runs::LocalVariableInst> values;
        if (!request.executionUid.empty()) {
            values = local_variables_.GetAllLocalVariableInstList(caller.project, request.executionUid);
            // A run without values in this project gives an empty list, not the bare declarations
            // of request.workflowId.
            if (values.empty()) return List(0, std::vector<runs::LocalVariable>());
            // The run decides which workflow's declarations are shown, whatever workflowId the
            // request names.
            workflow_id = values.front().workflowId;
            // A node may have copied a secret there.
            if (!caller.MayWrite())
                for (runs::LocalVariableInst& value : values) Mask(value.variableValue);
        }
        auto variables = local_variables_.GetAllLocalVariableList(caller.project, workflow_id);
        // Values are matched to declarations by name. A value without a declaration isn't shown,
        // and a declaration without a value keeps the runtimeValue it came with. For readers the
        // values are masked by now.
        for (runs::LocalVariable& variable : variables)
            for (const runs::LocalVariableInst& value : values)
                if (value.variableName == variable.variableName) variable.runtimeValue = value.variableValue;
        return List(static_cast<std::int64_t>(variables.size()), variables);
    });

    routes.Post("/workflow/variable_list", Right::Read, [this](const Caller& caller, const WorkflowVariables& request) {
        // An unknown workflow gives an empty project, which would equal that of a caller who has
        // none; hence the first test.
        if (caller.project.empty() || workflows_.GetWorkflowProjectById(request.workflowId) != caller.project)
            throw base::Error(kPermissionDenied);
        // Values stay out of this answer, so nothing has to be masked.
        std::vector<NameAndType> list;
        for (const auto& variable : local_variables_.GetAllLocalVariableList(caller.project, request.workflowId))
            list.push_back({variable.variableName, variable.variableType});
        return Ok(json::Object{{"list", json::ToValue(list)}});
    });

    routes.Post("/local_variable/delete", Right::Write, [this](const Caller& caller, const DeclarationKeys& request) {
        CheckKeys(caller, request.keys);
        // The caller's project goes along with the workflow's id, as the id alone comes from the
        // request.
        local_variables_.DeleteLocalVariables(caller.project, request.workflowId, request.keys);
        return Ok();
    });
}

}  // namespace api
