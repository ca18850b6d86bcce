/*
 * Reads the setting "params" as JSON and turns each element into a text; anything but an array
 * gives an empty list.
 */
#include "nodes/code/params.h"

#include "engine/parameters/path.h"

namespace nodes {

std::vector<std::string> ParamsOf(const engine::Settings& settings) {
    std::vector<std::string> params;
    const json::Value list = engine::StrToJsonObj(settings.Text("params"));
    if (list.is_array())
        for (const json::Value& param : list.get_array()) params.push_back(engine::TextOf(param));
    return params;
}

}  // namespace nodes
