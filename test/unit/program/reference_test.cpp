// docs/scripts.md and the pages in docs/scripts explain how to write scripts. These tests check
// that they are correct and complete.
#include "common/lib/enum_words.h"
#include "common/os/modular.h"
#include "common/relay/config/interface_options.h"
#include "test/unit/event_check.h"
#include "test/unit/script_run.h"

#include <filesystem>
#include <map>
#include <regex>
#include <set>

using namespace tarv_os;

namespace {

std::filesystem::path project_root() {
    // The program is in build/PRESET.
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../..";
}

std::string read_document(const std::filesystem::path& name) {
    const std::string document = content_of_file(project_root() / name);
    EXPECT_FALSE(document.empty()) << name;
    return document;
}

std::set<std::string> page_names() {
    std::set<std::string> names;
    for (const auto& page : std::filesystem::directory_iterator(project_root() / "docs/scripts"))
        names.insert("scripts/" + page.path().filename().string());
    return names;
}

std::string all_pages() {
    std::string pages;
    for (const std::string& name : page_names())
        pages += read_document("docs/" + name);
    return pages;
}

// Returns the text below a heading, from whichever page of the documentation has that heading.
std::string chapter(const std::string& heading) {
    std::istringstream lines(all_pages());
    std::string text;
    bool inside = false;
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with("# ") || line.starts_with("## "))
            inside = line == heading;
        else if (inside)
            text += line + '\n';
    }
    return text;
}

// Returns all words between backticks in a text.
std::vector<std::string> names_in(const std::string& text) {
    std::vector<std::string> names;
    std::istringstream parts(text);
    for (std::string part; std::getline(parts, part, '`') && std::getline(parts, part, '`');)
        names.push_back(part);
    return names;
}

// Returns the cells of all table rows in a text.
std::vector<std::vector<std::string>> rows_of(const std::string& text) {
    std::vector<std::vector<std::string>> rows;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        if (!line.starts_with("| "))
            continue;
        std::istringstream cells(line.substr(1));
        rows.emplace_back();
        for (std::string cell; std::getline(cells, cell, '|');)
            rows.back().push_back(cell);
    }
    return rows;
}

using name_set = std::set<std::string>;

name_set missing_in(const name_set& some, const name_set& all) {
    name_set missing;
    std::ranges::set_difference(all, some, std::inserter(missing, missing.end()));
    return missing;
}

} // namespace

TEST(reference, links_to_all_pages) {
    const std::string guide = read_document("docs/scripts.md");
    for (const std::string& name : page_names())
        EXPECT_NE(guide.find("(" + name + ")"), guide.npos) << name;
}

// The guide follows a call through the code. The files and functions that it names must exist.
TEST(reference, follows_a_call_through_functions_that_exist) {
    int functions = 0;
    for (const auto& row : rows_of(read_document("docs/code.md")))
        for (const std::string& file : names_in(row[0]))
            for (const std::string& function : names_in(row[1]))
                if (++functions; read_document(file).find(function + '(') == std::string::npos)
                    ADD_FAILURE() << file << " has no " << function;
    EXPECT_GT(functions, 20);
}

// The files that the guides refer to must exist, and so must the events and classes in the map of
// the code.
TEST(reference, names_files_and_types_that_exist) {
    for (const char* document : {"README.md", "CONTRIBUTING.md", "docs/code.md"})
        for (const std::string& name : names_in(read_document(document)))
            if (std::regex_match(name, std::regex("(common|test|tools|docs)/[^ *]+")) &&
                !std::filesystem::exists(project_root() / name))
                ADD_FAILURE() << document << ": no " << name;

    std::string headers;
    for (const auto& file :
         std::filesystem::recursive_directory_iterator(project_root() / "common"))
        if (file.path().extension() == ".h")
            headers += content_of_file(file.path());
    int types = 0;
    for (const auto& row : rows_of(read_document("docs/code.md")))
        for (const std::string& type : names_in(row[2]))
            if (++types; headers.find("class " + type + ' ') == headers.npos &&
                         headers.find("struct " + type + ' ') == headers.npos)
                ADD_FAILURE() << "no type " << type;
    EXPECT_GT(types, 10);
}

TEST(reference, each_page_has_a_start_line_and_an_example_script) {
    const std::string link = "](../../test/scripts/";
    for (const std::string& name : page_names()) {
        const std::string page = read_document("docs/" + name);
        EXPECT_NE(page.find("```xml"), page.npos) << name;
        size_t at = page.find(link);
        EXPECT_NE(at, page.npos) << name;
        for (; at != page.npos; at = page.find(link, at)) {
            at += link.size();
            read_document("test/scripts/" + page.substr(at, page.find(')', at) - at));
        }
    }
}

// ---- Objects

// Adds the names of all doubles. The class of a double is named like its kind; other classes belong
// to tests.
template <class Kind>
static void add_doubles(name_set& all) {
    for (const Kind* kind = Kind::first(); kind; kind = kind->next()) {
        const std::string name = kind->name();
        if (name.starts_with("test_") &&
            strstr(typeid(*kind).name(), (std::to_string(name.size()) + name).c_str()))
            all.insert(name);
    }
}

TEST(reference, describes_all_objects) {
    name_set documented, all;
    for (const auto& row : rows_of(chapter("## Objects")))
        for (const std::string& name : names_in(row[0]))
            documented.insert(name);
    for (const std::string_view name : test_object_names())
        all.emplace(name);
    add_doubles<module>(all);
    add_doubles<modular_handler>(all);
    EXPECT_EQ(missing_in(documented, all), name_set()) << "They need rows in docs/scripts.";
    EXPECT_EQ(missing_in(all, documented), name_set()) << "There are no such objects.";
}

// The moments that modules report to "test_watch" aren't registered anywhere, so they are searched
// for in the sources.
TEST(reference, lists_the_moments) {
    const std::vector<std::string> names = names_in(all_pages());
    const name_set documented(names.begin(), names.end());
    const std::string report = "watch(\"";
    int moments = 0;
    for (const auto& file :
         std::filesystem::recursive_directory_iterator(project_root() / "common")) {
        const std::string code = file.is_regular_file() ? content_of_file(file.path()) : "";
        for (size_t at = 0; (at = code.find(report, at)) != code.npos;) {
            at += report.size();
            const size_t end = code.find('"', at);
            if (code.compare(end, 2, "\")") != 0)
                continue; // a call with more arguments watches a setting
            const std::string name = code.substr(at, end - at);
            EXPECT_TRUE(documented.contains(name)) << name << " needs a place in docs/scripts.";
            ++moments;
        }
    }
    EXPECT_GT(moments, 30);
}

// ---- Events

enum class meaning { none, only_sent, compared, always_compared };

// Builds an event with one of two values in the named field, whatever its type.
static std::string event_with(const char* event, const std::string& field, int value) {
    static constexpr const char* values[] = {"1",        "2",        "true",    "false",
                                             "10.0.0.1", "10.0.0.2", "busy",    "error",
                                             "R",        "W",        "\t&lt; ", "&#13;&#10;"};
    const char* v = values[value];
    if (!field.starts_with('<'))
        return lib_string("<%s %s='%s'/>", event, field, v);
    const std::string name = field.substr(1, field.size() - 2);
    return lib_string("<%s><%s type='e164' src='SIP' data='%s' number='%s' id='%s'>"
                      "<fty_monitor_group group='%s' data='%s'/>%s</%s></%s>",
                      event, name, v, v, v, v, v, v, name, event);
}

static meaning meaning_of(const char* event, const std::string& field) {
    meaning found = meaning::none;
    for (int value = 0; value < 12; value += 2) {
        const script_element element = element_of(event_with(event, field, value));
        const auto sent = read_event(element);
        EXPECT_EQ(difference(sent, source_of(sent)), "")
            << source_of(sent); // the text that errors show
        const auto ignored = element.ignored();
        if (!ignored.empty() && ignored[0].starts_with(field))
            return meaning::none;
        if (!difference(sent, lib_string("<%s/>", event)).empty())
            return meaning::always_compared;
        found = std::max(found, difference(sent, event_with(event, field, value + 1)).empty()
                                    ? meaning::only_sent
                                    : meaning::compared);
    }
    return found;
}

using event_fields = std::map<std::string, meaning>;

static void add_fields(event_fields& fields, const std::string& cell, meaning usual) {
    for (const std::string& name : names_in(cell))
        fields[name] =
            cell.find("**`" + name + "`**") == cell.npos ? usual : meaning::always_compared;
}

// Lists the fields of an event and how they are compared: "port: only_sent", one field per line.
static std::string text_of(const event_fields& fields) {
    static constexpr enum_words<meaning> meanings{"", "only sent", "compared",
                                                  "compared when absent"};
    std::string text;
    for (const auto& [name, how] : fields)
        text += name + ": " + meanings[how] + '\n';
    return text;
}

TEST(reference, describes_all_events) {
    std::map<std::string, event_fields> documented;
    name_set field_names;
    for (const auto& row : rows_of(chapter("## Events"))) {
        if (names_in(row[0]).empty())
            continue; // this row is the table's header
        event_fields fields;
        add_fields(fields, row[1], meaning::compared);
        add_fields(fields, row[2], meaning::only_sent);
        for (const auto& [name, how] : fields)
            field_names.insert(name);
        for (const std::string& event : names_in(row[0]))
            documented[event] = fields;
    }

    for (const auto& file : std::filesystem::directory_iterator(project_root() / "test/events")) {
        const std::string forms = content_of_file(file.path()), field = " f(\"";
        for (size_t at = 0; (at = forms.find(field, at)) != forms.npos;) {
            at += field.size();
            field_names.insert(forms.substr(at, forms.find('"', at) - at));
        }
    }

    for (const auto* form = script_form_base::first(); form; form = form->next()) {
        const std::string event = form->name();
        if (event.starts_with("test_"))
            continue; // this event belongs to a test
        event_fields fields;
        for (const std::string& name : field_names)
            if (const meaning how = meaning_of(form->name(), name); how != meaning::none)
                fields[name] = how;
        EXPECT_TRUE(documented.contains(event)) << event << " needs a row in docs/scripts.";
        EXPECT_EQ(text_of(documented[event]), text_of(fields)) << event;
        documented.erase(event);
    }
    for (const auto& [event, fields] : documented)
        ADD_FAILURE() << "There is no event " << event;
}

// ---- Constants

TEST(reference, lists_all_constants) {
    name_set documented, all;
    for (const auto& row : rows_of(chapter("## Constants"))) {
        std::istringstream constants(row[1]); // `NAME` VALUE, ...
        std::string name, value;
        while (std::getline(constants, name, '`') && std::getline(constants, name, '`') &&
               constants >> value)
            documented.insert(name + ' ' + value.substr(0, value.find(',')));
    }
    for (const auto* one = test_constant_int::first(); one; one = one->next())
        all.insert(one->value() < 256 ? lib_string("%s %u", one->name(), one->value())
                                      : lib_string("%s 0x%x", one->name(), one->value()));
    EXPECT_EQ(missing_in(documented, all), name_set()) << "docs/scripts lacks them.";
    EXPECT_EQ(missing_in(all, documented), name_set()) << "There are no such constants.";
}

// ---- Options

// Returns the kinds of configuration lines that accept an option: "gateway, sip".
static std::string lines_of(const interface_option& option) {
    std::string lines;
    for (const auto& [kind, name] : {std::pair(interface_kind::voip, "gateway"),
                                     {interface_kind::phys, "interface"},
                                     {interface_kind::sip, "sip"}})
        if (option.is_for(kind))
            lines += (lines.empty() ? "" : ", ") + std::string(name);
    return lines.empty() ? "registration" : lines == "gateway, interface, sip" ? "all" : lines;
}

TEST(reference, describes_all_options_of_interfaces) {
    name_set documented, all;
    for (const auto& row : rows_of(chapter("## Options of the lines")))
        for (const std::string& option : names_in(row[0]))
            documented.insert(option.substr(0, option.find(' ')) + row[1]);
    for (const interface_option& option : interface_option::all()) {
        const std::string lines = lines_of(option);
        all.insert((lines == "registration" ? "/reg." : "/") + std::string(option.name) + ' ' +
                   lines + ' ');
    }
    for (const char* list : interface_maps::list_names)
        all.insert(lib_string("/%s all ", list));
    EXPECT_EQ(missing_in(documented, all), name_set()) << "docs/scripts/relay.md lacks them.";
    EXPECT_EQ(missing_in(all, documented), name_set()) << "There are no such options.";
}

// DECT masters and radios declare their options as members, so there is no list of them to compare
// with the documentation.
TEST(reference, describes_all_options_of_dect_masters_and_radios) {
    const std::string page = read_document("docs/scripts/dect.md");
    int options = 0;
    for (const char* declared :
         {"master/context/master_options.h", "radio/context/radio_options.h"}) {
        const std::string code = read_document(std::string("common/dect/") + declared);
        const std::regex declaration("context_,\\s+\"([^\"]+)");
        for (std::sregex_iterator at(code.begin(), code.end(), declaration), end; at != end; ++at) {
            const std::regex described("`/" + at->str(1) + "[ `]");
            EXPECT_TRUE(std::regex_search(page, described)) << at->str(1) << " in " << declared;
            ++options;
        }
    }
    EXPECT_GT(options, 80);
}

// ---- Examples

// Runs a script with these steps, and returns the output of the test program. The steps may include
// files from test/scripts.
static std::string console_of(const std::string& steps) {
    const std::string script = testing::TempDir() + "example_" + std::to_string(getpid());
    std::ofstream(script) << "<test><steps>\n" << steps << "</steps></test>";
    const auto program =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("module_test");
    const std::string command =
        lib_string("cd '%s' && '%s' -out '%s.out' -in '%s' 2>&1",
                   (project_root() / "test/scripts").string(), program.string(), script, script);
    std::string output;
    FILE* console = popen(command.c_str(), "r");
    for (int c; (c = fgetc(console)) != EOF;)
        output += static_cast<char>(c);
    if (const int status = pclose(console))
        output += lib_string("exit status %i", WEXITSTATUS(status));
    std::remove(script.c_str());
    std::remove((script + ".out").c_str());
    return output;
}

// All examples below one heading are steps of the same script.
TEST(reference, examples_run) {
    name_set pages = page_names();
    pages.insert({"scripts.md", "../README.md"});
    int scripts = 0;
    for (const std::string& page : pages) {
        std::istringstream lines(read_document("docs/" + page) + "#");
        std::string heading, steps;
        bool inside = false;
        for (std::string line; std::getline(lines, line);) {
            if (line.starts_with('#')) {
                if (!steps.empty()) {
                    EXPECT_EQ(console_of(steps), "Module Test\n") << page << ", " << heading;
                    ++scripts;
                }
                heading = line;
                steps.clear();
            } else if (line == "```xml") {
                inside = true;
            } else if (line == "```") {
                inside = false;
            } else if (inside && !line.ends_with("test>") && !line.ends_with("steps>")) {
                steps += line + '\n';
            }
        }
    }
    EXPECT_GT(scripts, 10);
}
