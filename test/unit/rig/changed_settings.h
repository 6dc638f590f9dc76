// Compares a system whose settings change while it runs with one that starts with these settings.
//
//     struct web_server_with : web_rig {
//         static inline const settings_options options{{"/port 8080", "/no-basic"}};
//         explicit web_server_with(const settings_lines&); // starts it
//         bool change(const settings_lines&);              // false if the page asks for a restart
//         std::string look();                              // pages, answers, calls
//     };
//     TEST(web_settings, hold_at_once) { expect_changes_hold<web_server_with>(300); }
#pragma once

#include "test/unit/rig/disorder.h"

#include <optional>
#include <string>
#include <vector>

namespace tarv_os {

// The options that each line of the settings may have, and one choice of them.
using settings_options = std::vector<std::vector<const char*>>;
using settings_lines = std::vector<std::string>;

template <class System>
class settings_at_random : chance {
public:
    explicit settings_at_random(unsigned seed) : chance(seed) {
        for (size_t line = 0; line < System::options.size(); ++line)
            lines_.push_back(some_of(line));
        restart();
    }

    void step() {
        const size_t line = below(lines_.size());
        lines_[line] = some_of(line);
        if (!running_->change(lines_))
            restart();
    }

    void wind_up() {
        const std::string changed = running_->look();
        restart();
        EXPECT_EQ(changed, running_->look()) << "settings:" << story_;
    }

private:
    void restart() {
        running_.reset(); // rigs replace the kernel, so there is only one at a time
        running_.emplace(lines_);
    }
    std::string some_of(size_t line) {
        std::string chosen;
        for (const char* option : System::options[line])
            if (one_in(4))
                chosen += std::string(" ") + option;
        story_ += "\n" + std::to_string(line) + ":" + chosen;
        return chosen;
    }

    settings_lines lines_;
    std::string story_;
    std::optional<System> running_;
};

// Changes one line after the other, and compares at the end. SEED and SEEDS as in disorder.h.
template <class System>
void expect_changes_hold(unsigned seeds, int changes = 3) {
    play_at_random<settings_at_random<System>>(seeds, changes, {});
}

} // namespace tarv_os
