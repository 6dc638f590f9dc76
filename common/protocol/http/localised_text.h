// The texts that pages show in their reader's language.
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

// Is known by its id for as long as it lives or until another one takes that id. Its texts are
// constants.
class localised_string : public btree_node {
public:
    using texts = std::array<const char*, localised_languages.size()>; // null: it has none
    localised_string(const char* id, const texts& variants);
    virtual ~localised_string() = default;

    // Null for an unknown id.
    static const char* lookup(std::string_view id, const char* language);

    // That of the first language where it has no other; for "_id" its id.
    virtual const char* get(const char* language) const;
    std::string line() const; // "id;en;de;...;"

    const char* const id;

private:
    const texts variants_;
};

} // namespace tarv_os
