#include "common/protocol/http/localised_text.h"

#include "common/lib/str.h"

namespace tarv_os {

static auto& localised_strings() {
    static btree<localised_string, &localised_string::id> store;
    return store;
}

// "$lang;" stands for the name of the language.
static const class localised_string_lang final : public localised_string {
public:
    localised_string_lang() : localised_string("lang", {}) { mem_init("lang", sizeof *this); }
    const char* get(const char* language) const override { return language ? language : ""; }
} language_name;

localised_string::localised_string(const char* id, const texts& variants)
    : id(id), variants_(variants) {
    if (localised_string* older = localised_strings().find(id))
        localised_strings().get(*older);
    localised_strings().put(*this);
}

const char* localised_string::lookup(std::string_view id, const char* language) {
    const localised_string* entry = localised_strings().find(id);
    return entry ? entry->get(language) : nullptr;
}

const char* localised_string::get(const char* language) const {
    const std::string_view wanted = str::view(language);
    if (wanted == "_id")
        return id;
    const size_t index =
        std::ranges::find(localised_languages, wanted) - localised_languages.begin();
    return index < variants_.size() && variants_[index] ? variants_[index] : variants_[0];
}

std::string localised_string::line() const {
    std::string line = lib_string("%s;", id);
    for (const char* variant : variants_)
        line.append(str::view(variant)).append(";");
    return line + "\r\n";
}

} // namespace tarv_os
