#pragma once

#include <atomic>
#include <cstddef>
#include <string_view>

namespace http {

// The memory that the bodies of all requests may use together, from their first byte until they are answered. A whole
// body counts with what it will take once it is parsed: "[0,0,...]" grows 27-fold. Until then it counts with its bytes,
// or somebody could keep all others out by sending little, and slowly.
class BodyBudget {
public:
    explicit BodyBudget(std::size_t bytes) : total_(bytes) {}

    // What one body has taken from the budget. One thread at a time uses it.
    class Share {
    public:
        enum class Outcome { Granted, BudgetInUse, ExceedsBudget };

        explicit Share(BodyBudget& budget) : budget_(budget) {}
        Share(Share&& other) noexcept;
        ~Share() { Release(); }

        // For a body that is only read in place: it counts with its bytes.
        void CountBytesOnly() { bytes_only_ = true; }
        // `body` is all that has arrived so far. A small body is always granted, so that unfinished uploads can't shut
        // out ordinary requests.
        Outcome Cover(std::string_view body, bool is_whole);
        void Release();

    private:
        void CountValues(std::string_view body);

        BodyBudget& budget_;
        std::size_t taken_ = 0;
        std::size_t scanned_ = 0;
        std::size_t values_ = 0;
        bool in_string_ = false;
        bool bytes_only_ = false;
    };

private:
    const std::size_t total_;
    std::atomic<std::size_t> used_{0};
};

}  // namespace http
