// Texts that pages show in the user's language.
//
//     static const localised_string ok("ok", {"OK", "In Ordnung"}); // "en", "de", ...
#pragma once

#include "common/lib/btree.h"

#include <array>
#include <string>

namespace tarv_os {

inline constexpr std::array localised_languages{"en", "de", "no", "fr", "nl", "it", "es",
                                                "pt", "da", "sv", "fi", "cs", "pl", "et",
                                                "lv", "hr", "ru", "si", "hu"};

// A string is registered under its id until it is destroyed or another string takes the id. The
// texts must be constants.
class localised_string : public btree_node {
public:
    // The text in each language; null if not translated.
    using texts = std::array<const char*, localised_languages.size()>;
    localised_string(const char* id, const texts& variants);
    virtual ~localised_string() = default;

    // Returns the text with that id; null if the id is unknown.
    static const char* lookup(std::string_view id, const char* language);

    // Returns the text in this language, or in the first language if it isn't translated. For the
    // language "_id", returns the id itself.
    virtual const char* get(const char* language) const;
    std::string line() const; // returns "id;en;de;...;"

    const char* const id;

private:
    const texts variants_;
};

} // namespace tarv_os
