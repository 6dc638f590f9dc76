#include "test/test_report.h"

#include "common/lib/str.h"

#include <charconv>

namespace tarv_os {

constexpr unsigned build_number = 1;

// Background colours of the objects in the log, in the order in which the objects are announced.
constexpr const char* palette[] = {
    "9090b0", "9090f0", "90b090", "90b0d0", "90d0b0", "90d0f0", "90f090", "90f0d0",
    "b09090", "b090d0", "b0b0b0", "b0b0f0", "b0d090", "b0d0d0", "b0f0b0", "b0f0f0",
    "d090b0", "d090f0", "d0b090", "d0b0d0", "d0d0b0", "d0d0f0", "d0f090", "d0f0d0",
    "f09090", "f090d0", "f0b0b0", "f0b0f0", "f0d090", "f0d0d0", "f0f090", "f0f0f0",
};

// ---- Characters allowed in XML

static bool is_xml_character(char32_t c) {
    return c == '\t' || c == '\n' || c == '\r' || (c >= 0x20 && c < 0xd800) ||
           (c >= 0xe000 && c < 0xfffe) || (c >= 0x10000 && c < 0x110000);
}

// Returns the length of the character at the start of the text, or 0 if XML doesn't allow that
// character.
static size_t xml_character(std::string_view text) {
    char32_t character;
    char shortest[4];
    const size_t n = str::get_utf8(text, character);
    return n && is_xml_character(character) && str::put_utf8(shortest, character) == n ? n : 0;
}

// Returns whether the text after an ampersand makes it a character or entity reference.
static bool is_reference(std::string_view text) {
    for (const char* entity : {"lt;", "gt;", "amp;", "quot;", "apos;"})
        if (text.starts_with(entity))
            return true;
    if (!text.starts_with('#'))
        return false;
    const bool hexadecimal = text.starts_with("#x");
    const char* end = text.data() + text.size();
    uint32_t code = 0;
    const auto number =
        std::from_chars(text.data() + 1 + hexadecimal, end, code, hexadecimal ? 16 : 10);
    return number.ptr != end && *number.ptr == ';' && is_xml_character(code);
}

static bool is_character_data(std::string_view text) {
    for (size_t at = 0; (at = text.find_first_of("<&]", at)) != text.npos; ++at)
        if (text[at] == '&' ? !is_reference(text.substr(at + 1))
                            : text[at] == '<' || text.substr(at).starts_with("]]>"))
            return false;
    return true;
}

// Encodes any text as the content of an element.
static std::string cdata_section(std::string text) {
    constexpr std::string_view split = "]]><![CDATA[";
    for (size_t at = 0; (at = text.find("]]>", at)) != text.npos; at += 2 + split.size())
        text.insert(at + 2, split);
    return "<![CDATA[" + text + "]]>";
}

// ---- The document

bool test_report::open(const char* file_name) {
    file_.open(file_name);
    write("<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
          "<?xml-stylesheet type=\"text/xsl\" href=\"test.xsl\"?>\n" +
          lib_string("<test build=\"%u\">\n<steps>\n", build_number));
    return file_.is_open();
}

// Writes to the file immediately, so the report of a crashed run is complete up to the crash.
// Replaces bytes that XML doesn't allow by \xNN, because otherwise the report couldn't be opened.
void test_report::write(std::string_view xml) {
    size_t written = 0;
    for (size_t at = 0; at < xml.size();) {
        const size_t n = xml_character(xml.substr(at));
        if (!n) {
            const auto byte = static_cast<uint8_t>(xml[at]);
            file_ << xml.substr(written, at - written) << lib_string("\\x%2.2x", byte);
            written = at + 1;
        }
        at += std::max<size_t>(n, 1);
    }
    file_ << xml.substr(written) << std::flush;
}

void test_report::announce(const char* object) {
    objects_ += "<obj " + script_attribute("name", object) + ' ' +
                script_attribute("color", palette[object_count_++ % std::size(palette)]) + "/>";
}

void test_report::step(const script_element& step) {
    xml_io echo;
    step.document().copy_children(step.index(), echo, xml_io::none);
    for (xml_io::index i = 0; i < echo.node_count(); ++i)
        if (echo.type(i) == xml_io::node_type::content && !is_character_data(echo.text(i)))
            echo.set_text(i, cdata_section(echo.text(i)));
    write(echo.encode().str() + '\n');
}

void test_report::record(const char* kind, const char* object, const packet& content) {
    const std::string tag = kind;
    write('<' + tag + ' ' + script_attribute("obj", object) + '>' + content.str() + "</" + tag +
          ">\n");
}

void test_report::debug_text(std::string_view text) {
    write("<dbg>" + cdata_section(std::string(text) + '\n') + "</dbg>\n");
}

void test_report::error(const char* cause, const std::string& script) {
    write("<chk obj=\"test-engine\"><error " + script_attribute("cause", cause) + ' ' +
          script_attribute("file", script) + "/></chk>\n");
}

bool test_report::close() {
    write("</steps>\n<objects>\n<obj name=\"test-engine\" color=\"ff0000\"/>\n" + objects_ +
          "</objects>\n</test>\n");
    file_.close();
    return file_.good();
}

} // namespace tarv_os
