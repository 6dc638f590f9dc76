// Words for the values of an enum that starts at 0, listed in the order of the values:
//
//     constexpr enum_words<phone_lamp> lamps{"off", "on", "blink", "flicker"};
//
// A missing or surplus word doesn't compile. Null stands for a value without a word, which
// value_of("") finds.
#pragma once

#include "common/lib/str.h"

#include <algorithm>
#include <array>

namespace tarv_os {

// True if the enum has a name for the value: __PRETTY_FUNCTION__ shows a named value as
// "media_mode::pause", and any other number as "(media_mode)9".
template <auto Value>
constexpr bool is_value_of_enum() {
    const std::string_view shown = __PRETTY_FUNCTION__;
    return !str::is_digit(shown[shown.find_last_of(" :)") + 1]);
}

// The number of values, up to the first gap. An enum that starts at 1 also counts the value 0.
template <class Enum, size_t Next = 1>
constexpr size_t enum_size() {
    if constexpr (is_value_of_enum<static_cast<Enum>(Next)>())
        return enum_size<Enum, Next + 1>();
    else
        return Next;
}

template <class Enum>
class enum_words {
public:
    template <class... Words>
    constexpr enum_words(Words... words) : words_{entry(words)...} {
        static_assert(sizeof...(Words) == enum_size<Enum>(), "a word for each value");
    }

    // Returns the word of a value, or "" for an invalid value, which may come from outside.
    constexpr const char* operator[](Enum value) const { return word_of(value, ""); }
    constexpr const char* word_of(Enum value, const char* otherwise) const {
        const auto place = static_cast<size_t>(value);
        return place < words_.size() ? words_[place].data() : otherwise;
    }

    std::optional<Enum> value_of(str::view word) const {
        return find([&](std::string_view known) { return known == word; });
    }
    std::optional<Enum> value_of_nocase(str::view word) const {
        return find([&](std::string_view known) { return str::equal_nocase(known, word); });
    }

private:
    static constexpr std::string_view entry(const char* word) {
        return word ? std::string_view(word) : std::string_view();
    }
    std::optional<Enum> find(auto is_wanted) const {
        const auto found = std::ranges::find_if(words_, is_wanted);
        if (found == words_.end())
            return std::nullopt;
        return static_cast<Enum>(found - words_.begin());
    }

    std::array<std::string_view, enum_size<Enum>()> words_; // each followed by a zero byte
};

} // namespace tarv_os
