#include "common/lib/str.h"
#include "common/protocol/http/command_servlet.h"

namespace tarv_os {

// A page of an XML directory. Its file begins with a comment that holds the command: "<!--show %s".
class servlet_xml final : public streaming_servlet {
public:
    MEM_CLASS(servlet_xml, "servlet_xml")
    using streaming_servlet::streaming_servlet;

private:
    static constexpr size_t max_pattern = 99;
    static constexpr size_t max_name = 255;

    void login_ok() override {
        const size_t mark = content.find('!');
        std::string_view rest = content.substr(std::min(mark, content.size()));
        rest.remove_prefix(std::min<size_t>(3, rest.size()));
        const std::string_view pattern = str::take_until(rest, "\r").substr(0, max_pattern);
        if (!pattern.empty()) {
            run(command_of(pattern));
            return;
        }
        debug::printf("ERROR: no xml command");
        answer("");
    }

    command_text command_of(std::string_view pattern) const {
        const char* name = context.get_query("name");
        const char* dir = context.get_query("dir");
        if (pattern.starts_with("xmldir_menu"))
            return directory_command("xmldir_menu", {name});
        if (pattern.starts_with("xmldir_input"))
            return directory_command("xmldir_input", {name, dir});
        if (pattern.starts_with("xmldir_directory"))
            return directory_command(
                "xmldir_directory",
                {name, dir, given_or("cn", given_or("lastname", "*")), given_or("e164", "*")});

        const size_t place = pattern.find("%s");
        command_text command(pattern.substr(0, place));
        if (place == pattern.npos)
            return command;
        if (name)
            command.add(as_xml_text(str::percent_decode(name).substr(0, max_name)));
        else
            command.add_word(context.head.domain);
        return command.add(pattern.substr(place + 2));
    }

    // Builds the command for a directory page. A missing value still takes up one word.
    command_text directory_command(const char* name,
                                   std::initializer_list<const char*> values) const {
        command_text command(lib_string("%s %a", name, context.client));
        for (const char* value : values)
            command.add(" ").add_word(lib_string("%s", value));
        return command;
    }

    const char* given_or(const char* argument, const char* otherwise) const {
        const char* value = context.get_query(argument);
        return value && *value ? value : otherwise;
    }

    static std::string as_xml_text(std::string_view name) {
        std::string escaped;
        for (const char c : name) {
            if (str::is_control(c) || !str::xml_entity(c).empty())
                escaped += lib_string("&#%i;", int{c});
            else
                escaped += c;
        }
        return escaped;
    }

    std::string output_head() const override {
        if (style_sheet().empty())
            return xml_declaration;
        return lib_string("<?xml version=\"1.0\" encoding=\"utf-8\" ?>"
                          "<?xml-stylesheet type=\"text/xsl\" href=\"%s\" ?>\n",
                          style_sheet());
    }
};

static const servlet_kind_of<servlet_xml> xml_kind(httpfile_type::xml, {http_method::get});

} // namespace tarv_os
