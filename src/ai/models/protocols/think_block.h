#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace ai {

// Some models write their reasoning as a leading <think> block into the text. This separates the two as they stream.
class ThinkBlock {
public:
    using Take = std::function<void(std::string_view)>;

    ThinkBlock(Take text, Take reasoning) : text_(std::move(text)), reasoning_(std::move(reasoning)) {}

    void Add(std::string_view piece);
    // Hands on what was held back because it might have become a tag.
    void End();

private:
    enum class Place { Before, Inside, After, Text };

    const Take text_;
    const Take reasoning_;
    std::string held_;
    Place place_ = Place::Before;
};

}  // namespace ai
