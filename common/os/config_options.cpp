#include "common/lib/str.h"
#include "common/os/config.h"
#include "common/os/debug.h"
#include "common/os/hidden_password.h"

#include <algorithm>

namespace tarv_os {

// Adds nothing for an empty value, because the option alone would mean something else.
static void add_option(config_lines& lines, const char* name, std::string_view value) {
    if (!value.empty())
        lines.add.append(" /").append(name).append(" ").append(value);
}

// ---- Common to all types

template <class T>
void config_value<T>::assign(T value) {
    changed_ = !(value == value_);
    value_ = std::move(value);
}

template <class T>
void config_value<T>::set(T value) {
    assign(std::move(value));
    given_ = true;
}

template <class T>
void config_value<T>::reset() {
    assign(default_);
    given_ = false;
}

template <class T>
void config_value<T>::parse(arguments group) {
    if (group.size() > 1)
        assign(read(group[1]).value_or(default_));
    else
        assign(alone());
}

template <class T>
void config_value<T>::xml(xml_io& form, xml_io::index element) const {
    if (given_ || !(value_ == T{}))
        write(form, element, name(), value_);
    write_dynamic(form, element);
}

template <class T>
void config_value<T>::write_dynamic(xml_io& form, xml_io::index element) const {
    if (dynamic_)
        write(form, element, form.keep(lib_string("dyn-%s", name())), *dynamic_);
}

template <class T>
bool config_value<T>::read_dyn(const char* text) {
    std::optional<T> value = read_dynamic(text);
    if (!value)
        return false;
    changed_ |= !(dynamic_ == value);
    dynamic_ = std::move(value);
    return true;
}

template class config_value<bool>;
template class config_value<uint32_t>;
template class config_value<ip_addr>;
template class config_value<text>;

// ---- Booleans

std::optional<bool> config_bool::read(const char* word) const {
    return str::view(word) != "false" && str::view(word) != "0";
}

void config_bool::write(xml_io& form, xml_io::index element, const char* attribute,
                        const bool& value) const {
    form.add_flag(element, attribute, value);
}

void config_bool::print(arguments group, config_lines&) {
    in_form_ = group.size() > 1;
}

void config_bool::print_extra(config_lines& lines) {
    const std::string option = lib_string("/%s", name());
    // For an unchecked box, forms name the option without a value.
    if (in_form_ != default_ && str::contains(lines.rem + " ", option + " "))
        lines.add.append(" ").append(option);
}

// ---- Numbers and addresses

// Values are stored as the form sends them. A value with a blank or line end is dropped: it could
// inject options or commands.

static void add_plain_option(config_lines& lines, const char* name, arguments group) {
    if (group.size() > 1 && std::ranges::none_of(str::view(group[1]), [](unsigned char c) {
            return c <= ' ' || c == 0x7f;
        }))
        add_option(lines, name, group[1]);
}

std::optional<uint32_t> config_unsigned::read(const char* word) const {
    return str::to_unsigned(word);
}

void config_unsigned::write(xml_io& form, xml_io::index element, const char* attribute,
                            const uint32_t& value) const {
    form.add_attrib_unsigned(element, attribute, value);
}

void config_unsigned::print(arguments group, config_lines& lines) {
    add_plain_option(lines, name(), group);
}

std::optional<uint32_t> config_hex::read(const char* word) const {
    return str::to_unsigned(word, 16);
}

void config_hex::write(xml_io& form, xml_io::index element, const char* attribute,
                       const uint32_t& value) const {
    form.add_attrib_hex(element, attribute, value);
}

// Forms send the colons of an IPv6 address as "%3A", and the store keeps what they send.
std::optional<ip_addr> config_ip::read(const char* word) const {
    return str::to_ip(str::url_decode(word)).address;
}

void config_ip::write(xml_io& form, xml_io::index element, const char* attribute,
                      const ip_addr& value) const {
    form.add_attrib_ip(element, attribute, value);
}

void config_ip::print(arguments group, config_lines& lines) {
    add_plain_option(lines, name(), group);
}

// ---- Texts

static std::string without_trailing_blanks(std::string text) {
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

std::optional<text> config_text::read(const char* word) const {
    const std::string given = str::url_decode(word);
    if (given.empty() || str::is_utf8(given))
        return given;
    const std::string converted = str::latin1_to_utf8(given, 2000);
    const bool secret = str::contains(str::to_lower(name()), "pwd");
    debug::printf("!may_be_utf8 /%s", name());
    debug::printf("utf8: %s", secret ? hidden_password : converted);
    return converted;
}

std::optional<text> config_text::read_dynamic(const char* text) const {
    return without_trailing_blanks(text);
}

void config_text::write(xml_io& form, xml_io::index element, const char* attribute,
                        const text& value) const {
    form.add_attrib(element, attribute, value.or_null());
}

void config_text::print(arguments group, config_lines& lines) {
    if (group.size() > 1)
        add_option(lines, name(),
                   str::url_encode(without_trailing_blanks(str::url_decode(group[1]))));
}

// ---- Choices

static std::optional<uint32_t> find_word(const std::vector<config_word>& words,
                                         std::string_view name) {
    const auto found = std::ranges::find(words, name, &config_word::name);
    if (found == words.end())
        return {};
    return static_cast<uint32_t>(found - words.begin());
}

static const char* shown(const config_word& word) {
    return word.text ? word.text : word.name;
}

std::optional<uint32_t> config_words::read(const char* word) const {
    return find_word(words_, str::url_decode(word));
}

void config_words::set_text(std::string_view name) {
    set(find_word(words_, name).value_or(default_));
}

void config_words::write(xml_io& form, xml_io::index element, const char* attribute,
                         const uint32_t& value) const {
    form.add_attrib(element, attribute, shown(words_.at(value)));
}

void config_words::xml(xml_io& form, xml_io::index element) const {
    form.add_attrib(element, name(), words_.at(value()).name);
    write_dynamic(form, element);
    const xml_io::index list = form.add_tag(element, name());
    for (const config_word& word : words_) {
        const xml_io::index option = form.add_tag(list, "option");
        form.add_attrib(option, "value", word.name);
        form.add_attrib(option, "text", shown(word));
        form.add_flag(option, "selected", &word == &words_[value()]);
    }
}

void config_words::print(arguments group, config_lines& lines) {
    if (group.size() > 1)
        add_option(lines, name(), str::url_encode(str::url_decode(group[1])));
}

} // namespace tarv_os
