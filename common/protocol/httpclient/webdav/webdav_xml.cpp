#include "common/protocol/httpclient/webdav/webdav_xml.h"

#include "common/lib/date.h"
#include "common/lib/str.h"
#include "common/os/debug.h"

#include <cstring>

namespace tarv_os {

constexpr size_t max_dav_prefixes = 20;

// ---- Dates

static int date_field(std::string_view text) {
    return static_cast<int>(std::min(str::to_unsigned(text, 10), 9999u));
}

int64_t http_date_seconds(std::string_view text) {
    const char form = text.size() > 3 ? text[3] : ',';
    std::array<std::string_view, 7> f; // fields of the date; the first is the day of the week
    for (std::string_view& field : f)
        field = str::take_until(text = str::trim(text, " :-,"), " :-,");
    if (form == ' ') // "Sun Nov  6 08:49:37 1994"
        f = {f[0], f[2], f[1], f[6], f[3], f[4], f[5]};
    int year = date_field(f[3]);
    if (year < 100) // "Sunday, 06-Nov-94 08:49:37 GMT"
        year += year < 70 ? 2000 : 1900;
    const auto month = std::ranges::find(date_months, f[2].substr(0, 3)) - date_months;
    return lib_timegm({.tm_sec = date_field(f[6]),
                       .tm_min = date_field(f[5]),
                       .tm_hour = date_field(f[4]),
                       .tm_mday = date_field(f[1]),
                       .tm_mon = static_cast<int>(month % 12),
                       .tm_year = year - 1900});
}

int64_t iso_date_seconds(std::string_view text) {
    const auto take = [&] {
        const std::string_view digits = text.substr(0, text.find_first_not_of("0123456789"));
        text.remove_prefix(std::min(digits.size() + 1, text.size()));
        return date_field(digits);
    };
    std::tm t{};
    t.tm_year = take() - 1900;
    t.tm_mon = take() - 1;
    t.tm_mday = take();
    t.tm_hour = take();
    t.tm_min = take();
    const std::string_view zone = text.substr(std::min(text.find_first_of("+-"), text.size()));
    t.tm_sec = take();
    const int64_t seconds = lib_timegm(t);
    if (zone.empty() || !seconds)
        return seconds;
    text = zone.substr(1);
    const int hours = take();
    const int offset = (hours * 60 + take()) * 60;
    return zone[0] == '-' ? seconds + offset : seconds - offset;
}

// ---- Parsing

struct webdav_xml::window {
    static constexpr int size = 4000;
    char buffer[size] = "";
    xml_io document{buffer};
    char* end = buffer; // end of the text

    int room() const { return static_cast<int>(buffer + size - 1 - end); }
    void find_end() { end = buffer + (document.end_position() - buffer); }
};

webdav_xml::webdav_xml(webdav_xml_callback& callback, bool traced)
    : callback_(callback), trace_(traced), window_(std::make_unique<window>()) {}

webdav_xml::~webdav_xml() = default;

bool webdav_xml::read(packet piece) {
    while (!ended_ && !piece.empty()) {
        if (window_->room() <= 0 && !make_room()) {
            debug::printf("webdav_xml::read() Cannot load XML data: xml.ofs()=%i",
                          window::size - 1);
            return false;
        }
        const int added = piece.get_head(window_->end, window_->room());
        window_->end[added] = 0;
        const bool has_zero = std::strlen(window_->end) < static_cast<size_t>(added);
        const xml_io::result result = window_->document.read();
        if (result == xml_io::result::syntax_error || has_zero)
            debug::printf("webdav_xml::read(XML_ERROR_FATAL) Decoding failed.");
        ended_ = result != xml_io::result::text_ended || has_zero;
        if (!ended_)
            window_->find_end();
        read_responses();
    }
    return true;
}

// Drops the responses that have been read.
bool webdav_xml::make_room() {
    if (last_read_ == xml_io::none)
        return false;
    const xml_io& old = window_->document;
    auto next = std::make_unique<window>();
    old.copy_subtree(0, old.get_next_tag(0, nullptr, last_read_), next->document);
    next->find_end();
    window_ = std::move(next);
    last_read_ = xml_io::none;
    return window_->room() > 0;
}

void webdav_xml::read_responses() {
    const xml_io& document = window_->document;
    if (document.get_tag(xml_io::none) == xml_io::none)
        return;
    for (;;) {
        const xml_io::index next = last_read_ == xml_io::none
                                       ? document.get_tag(0)
                                       : document.get_next_tag(0, nullptr, last_read_);
        if (next == xml_io::none || !document.closed(next))
            return;
        trace_("webdav_xml::read() [%u] %s", next, document.text(next));
        if (std::exchange(last_read_, next) == xml_io::none)
            read_prefixes(0);
        if (local_name(next) != "response")
            continue;
        webdav_entry entry;
        read_element(next, "response", entry);
        callback_.put_entry(std::move(entry));
    }
}

// Stores the prefixes that the element declares for WebDAV's namespace.
void webdav_xml::read_prefixes(xml_io::index element) {
    const xml_io& document = window_->document;
    constexpr auto attribute = xml_io::node_type::attribute;
    for (auto at = document.get_first(attribute, element); at != xml_io::none;
         at = document.get_next(attribute, element, at)) {
        const auto prefix = str::after_prefix(document.text(at), "xmlns:");
        if (prefix && str::after_prefix(document.text(at + 1), "DAV:") &&
            prefixes_.size() < max_dav_prefixes && prefixes_.insert(str::to_lower(*prefix)).second)
            trace_("webdav_xml::add_namespace(%s) ...", *prefix);
    }
}

std::string webdav_xml::local_name(xml_io::index element) {
    read_prefixes(element);
    const std::string name = str::to_lower(window_->document.text(element));
    const size_t colon = name.find(':');
    return colon == name.npos || prefixes_.contains(name.substr(0, colon)) ? name.substr(colon + 1)
                                                                           : "";
}

static std::string dav_text_of(const xml_io& document, xml_io::index element) {
    const xml_io::index content = document.get_first(xml_io::node_type::content, element);
    if (content == xml_io::none)
        return {};
    std::string plain(str::trim(document.text(content)));
    if (!document.is_cdata(content))
        plain.resize(xml_decode_entities(plain.data(), plain.c_str()));
    return plain;
}

void webdav_xml::trace_date(std::string_view name, std::string_view text, int64_t date) const {
    trace_("webdav_xml::read_%s() content: %s", name, text);
    if (!trace_)
        return;
    const std::tm utc = lib_gmtime(date);
    trace_("webdav_xml::read_%s() Result: %02i:%02i:%02i %02i.%02i.%04i", name, utc.tm_hour,
           utc.tm_min, utc.tm_sec, utc.tm_mday, utc.tm_mon + 1, utc.tm_year + 1900);
}

void webdav_xml::read_element(xml_io::index element, std::string_view inside, webdav_entry& entry) {
    const xml_io& document = window_->document;
    for (auto child = document.get_tag(element); child != xml_io::none;
         child = document.get_next_tag(element, nullptr, child)) {
        trace_("webdav_xml::read_%s() [%u] %s", inside, child, document.text(child));
        const std::string name = local_name(child);
        const auto is = [&](const char* parent, const char* own) {
            return inside == parent && name == own;
        };
        if (is("response", "propstat") || is("propstat", "prop") || is("prop", "resourcetype"))
            read_element(child, name, entry);
        else if (is("response", "href"))
            entry.href = str::percent_decode(dav_text_of(document, child));
        else if (is("resourcetype", "collection"))
            entry.collection = true;
        else if (const std::string value = dav_text_of(document, child); value.empty())
            continue; // servers also list properties that they lack
        else if (is("prop", "getcontentlength"))
            entry.size = str::to_unsigned(value, 10);
        else if (is("prop", "creationdate"))
            trace_date(name, value, entry.created = iso_date_seconds(value));
        else if (is("prop", "getlastmodified"))
            trace_date(name, value, entry.modified = http_date_seconds(value));
    }
}

} // namespace tarv_os
