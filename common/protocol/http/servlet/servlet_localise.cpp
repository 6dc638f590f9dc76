// Servlets for pages in the language that the argument "lang" names.
#include "common/lib/str.h"
#include "common/protocol/http/localised_text.h"
#include "common/protocol/http/servlet.h"

namespace tarv_os {

constexpr size_t localised_id_limit = 127; // longer ids are left as they are

// Returns the argument "lang". It is escaped, because the marker "$lang;" inserts this client's
// text into the page.
static text language_of(const servlet_context& request) {
    const char* language = request.get_query("lang");
    return language ? text(str::xml_escape(language)) : text();
}

// Replaces each marker "$id;" by its text.
class servlet_localise final : public servlet {
public:
    MEM_CLASS(servlet_localise, "servlet_localise")
    using servlet::servlet;

private:
    void login_ok() override {
        const text language = language_of(context);
        std::string page;
        std::string_view rest = content;
        const auto copy = [&](size_t count) {
            page += rest.substr(0, count);
            rest.remove_prefix(std::min(count, rest.size()));
        };
        for (copy(rest.find('$')); !rest.empty(); copy(rest.find('$'))) {
            const size_t end = rest.substr(0, localised_id_limit).find_first_of("$;", 1);
            const char* found =
                end != rest.npos && rest[end] == ';'
                    ? localised_string::lookup(rest.substr(1, end - 1), language.or_null())
                    : nullptr;
            if (found) {
                page += found;
                rest.remove_prefix(end + 1);
            } else {
                copy(std::min(end, localised_id_limit + 1));
            }
        }
        answer(page);
    }
};

// Replaces the values of the entities that an XML file declares, and "$lang;" in front of them.
class servlet_localise_entity final : public servlet {
public:
    MEM_CLASS(servlet_localise_entity, "servlet_localise_entity")
    using servlet::servlet;

private:
    static constexpr std::string_view declaration = "<!ENTITY ";
    static constexpr std::string_view language_marker = "$lang;";
    static constexpr std::string_view before_value = " \"";

    void login_ok() override {
        bool declared = false;
        for (size_t at = 0; at + declaration.size() < content.size(); ++at) {
            const std::string_view here = content.substr(at);
            if (here.starts_with("]>"))
                break;
            if (here.starts_with(declaration)) {
                declared = true;
                at = translate_entity(at + declaration.size());
            } else if (!declared && here.starts_with(language_marker)) {
                replace(at, at + language_marker.size(), language_ ? language_.c_str() : "en");
                at += language_marker.size();
                if (content.substr(at).starts_with("]>"))
                    break;
            }
        }
        answer(page_.append(content.substr(copied_)));
    }

    // Returns the position of the last byte processed.
    size_t translate_entity(size_t name_at) {
        const std::string_view rest = content.substr(name_at);
        const std::string_view name =
            rest.substr(0, rest.substr(0, localised_id_limit + 1).find(before_value));
        if (name.size() == rest.size() || str::contains(name, "]>"))
            return name_at - 1;
        const size_t value_at = name_at + name.size() + before_value.size();
        const char* found = localised_string::lookup(name, language_.or_null());
        if (!found)
            return value_at - 1;
        const size_t quote = content.find('"', value_at);
        replace(value_at, quote == content.npos ? value_at : quote, found);
        return copied_;
    }

    void replace(size_t from, size_t to, std::string_view by) {
        page_.append(content.substr(copied_, from - copied_)).append(by);
        copied_ = to;
    }

    const text language_ = language_of(context);
    std::string page_;
    size_t copied_ = 0; // page_ covers the file up to here
};

static const servlet_kind_of<servlet_localise> localise_kind(httpfile_type::localise,
                                                             {http_method::get});
static const servlet_kind_of<servlet_localise_entity>
    localise_entity_kind(httpfile_type::localise_entity, {http_method::get});

} // namespace tarv_os
