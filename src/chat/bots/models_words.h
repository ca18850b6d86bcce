#pragma once

#include <string>

namespace runs {
class Run;
class RunReader;
}  // namespace runs

namespace chat {

// For people who would see Markdown as it stands: a text that is nothing but what an agent or a model has said in this
// run, or in one that it has called, becomes a plain one. Others are as their author has put them together.
std::string WithoutModelsMarkup(runs::RunReader& reader, const runs::Run& run, std::string text);

}  // namespace chat
