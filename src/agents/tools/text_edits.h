#pragma once

#include <string>
#include <string_view>
#include <vector>

// Changes a text by replacing passages of it, as models name them: each must be in the text exactly once. Models copy
// quotes, dashes and blanks imprecisely, so a passage that isn't found is looked for once more without such
// differences.
namespace agents {

struct TextEdit {
    std::string oldText;
    std::string newText;
};

// "\r\n" or "\n", whichever ends the text's first line.
std::string_view DetectLineEnding(std::string_view text);
std::string NormalizeToLF(std::string text);

// The changed text. Lines that no edit touches stay as they are, to the byte. `content` has "\n" alone at the end of
// its lines. Throws Error, whose text tells the model what to do better, when an edit can't be made; then none is.
// `path` stands in that text.
std::string ApplyEdits(std::string_view content, std::vector<TextEdit> edits, std::string_view path);

}  // namespace agents
