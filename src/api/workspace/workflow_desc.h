#pragma once

#include <fmt/format.h>

#include "base/json/json.h"
#include "config/links.h"

namespace api {

// A workflow that uses something of its project, with the link to it.
struct WorkflowDesc {
    WorkflowDesc(const config::CmdFlag& settings, std::int64_t id, std::string name)
        : id(id), name(std::move(name)), url(config::PublicLink(settings, fmt::format("/#/workflow/{}", id))) {}

    std::int64_t id;
    std::string name;
    std::string url;
};
BOOST_DESCRIBE_STRUCT(WorkflowDesc, (), (id, name, url))

}  // namespace api
