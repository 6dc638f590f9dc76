#include "common/lib/document/json.h"
#include "common/lib/str.h"

#include <cstring>

namespace tarv_os {

// ---- Escaping

// Characters with a one-letter escape, such as "\n", and their letters in the same order.
static constexpr std::string_view escaped_characters = "\b\t\n\f\r\"/\\";
static constexpr std::string_view escape_letters = "btnfr\"/\\";
static constexpr std::array<char, 256> meant_by_letter = [] {
    std::array<char, 256> table{};
    for (size_t i = 0; i < escape_letters.size(); ++i)
        table[escape_letters[i]] = escaped_characters[i];
    return table;
}();

// Passes the text up to a zero byte to put() in pieces, with escapes for characters that a JSON
// string can't contain.
template <class Put>
static void escape_json(std::string_view text, Put put) {
    size_t done = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto c = static_cast<uint8_t>(text[i]);
        if (c >= 0x20 && c != '"' && c != '/' && c != '\\')
            continue;
        put(text.substr(done, i - done));
        done = i + 1;
        if (!c)
            return;
        const size_t known = escaped_characters.find(text[i]);
        if (known == text.npos) {
            char code[7];
            put({code, lib_snprintf(code, sizeof code, "\\u%04x", c)});
        } else {
            put("\\");
            put(escape_letters.substr(known, 1));
        }
    }
    put(text.substr(done));
}

std::string json_escape(std::string_view text) {
    std::string escaped;
    escape_json(text, [&](std::string_view piece) { escaped += piece; });
    return escaped;
}

// The value of four hexadecimal digits; -1 if they are malformed.
static int utf16_unit(const char* digits) {
    int unit = 0;
    for (int i = 0; i < 4; ++i) {
        const int digit = str::hex_value(digits[i]);
        if (digit < 0)
            return -1;
        unit = unit << 4 | digit;
    }
    return unit;
}

// Decodes the escapes in a text, which ends at the first invalid one.
size_t json_unescape(char* const to, const char* from) {
    char* at = to;
    for (;;) {
        const char* escape = strchrnul(from, '\\');
        if (at != from)
            memmove(at, from, escape - from);
        at += escape - from;
        if (!*escape)
            break;
        from = escape + 2;
        if (const char known = meant_by_letter[static_cast<uint8_t>(escape[1])]) {
            *at++ = known;
            continue;
        }
        const int unit = escape[1] == 'u' ? utf16_unit(from) : -1;
        if (unit < 0)
            break;
        from += 4;
        char32_t character = unit;
        if ((unit & 0xfc00) == 0xd800 && from[0] == '\\' && from[1] == 'u') {
            const int second = utf16_unit(from + 2);
            if ((second & 0xfc00) == 0xdc00) {
                character = 0x10000 + ((unit & 0x3ff) << 10 | (second & 0x3ff));
                from += 6;
            }
        }
        if (character >= 0xd800 && character < 0xe000)
            character = 0xfffd; // the replacement character, for an unpaired surrogate
        if (character)
            at += str::put_utf8(at, character);
    }
    *at = 0;
    return at - to;
}

// ---- Writing

void json_io::encode(packet& out) const {
    packet_writer writer(out);
    index open = none; // the innermost container that isn't closed yet
    for (index i = 0; i < items_.size();) {
        const item& it = items_[i];
        if (open != none && i != open + 1)
            writer.put(",");
        if (open != none && items_[open].type == item_type::object) {
            writer.put("\"");
            writer.put(it.name);
            writer.put("\":");
        }
        const std::string_view value(it.value, it.length);
        switch (it.type) {
        case item_type::object:
        case item_type::array:
            writer.put(it.type == item_type::object ? "{" : "[");
            open = i;
            break;
        case item_type::value:
            if (it.written == form::bare) {
                writer.put(value);
                break;
            }
            writer.put("\"");
            escape_json(value, [&](std::string_view piece) { writer.put(piece); });
            writer.put("\"");
            break;
        }
        for (++i; open != none && items_.end(open) == i; open = items_[open].parent)
            writer.put(items_[open].type == item_type::object ? "}" : "]");
    }
}

// ---- Reading: each function returns the end of what it read, or null if it is malformed

enum json_part : uint8_t { plain_text = 1, bare_value = 2 };
static constexpr document_parts json_parts = [] {
    document_parts parts{};
    for (int c = 1; c < 256; ++c) {
        const bool ends_text = c == '"' || c == '\\';
        const bool is_bare = c == '-' || str::is_alnum(static_cast<char>(c));
        parts[c] = (ends_text ? 0 : plain_text) | (is_bare ? bare_value : 0);
    }
    return parts;
}();
static char* skip_json(char* at, json_part part) {
    return skip_document_part(at, json_parts, part);
}

// Replaces the closing quotation mark with a zero byte.
static char* read_string(char* at, bool& has_escapes) {
    while (*(at = skip_json(at, plain_text)) != '"') {
        if (!at[0] || !at[1])
            return nullptr;
        has_escapes = true;
        at += 2;
    }
    *at = 0;
    return at + 1;
}

// Reads the name and colon of an object member. Escapes in names aren't decoded.
static char* read_name(char* at, const char*& name) {
    if (*at != '"')
        return nullptr;
    name = ++at;
    while (*(at = skip_json(at, plain_text)) != '"')
        if (!*at++)
            return nullptr;
    *at = 0;
    at = skip_document_blanks(at + 1);
    return *at == ':' ? skip_document_blanks(at + 1) : nullptr;
}

// Reads a value, or the beginning of an object or array.
static char* read_item(char* at, auto& read) {
    using enum json_io::item_type;
    char* const begin = at;
    read.type = value;
    if (*at == '"') {
        bool has_escapes = false;
        at = read_string(begin + 1, has_escapes);
        if (!at)
            return nullptr;
        read.written = json_io::form::quoted;
        read.value = begin + 1;
        read.length = static_cast<uint32_t>(has_escapes ? json_unescape(begin + 1, begin + 1)
                                                        : at - begin - 2);
        return at;
    }
    if (*at == '{' || *at == '[') {
        read.type = *at == '{' ? object : array;
        return at + 1;
    }
    at = skip_json(at, bare_value);
    read.value = begin;
    read.length = static_cast<uint32_t>(at - begin);
    return at == begin ? nullptr : at;
}

// Reads the text without recursion: the open containers are the parents of the innermost one.
bool json_io::decode() {
    items_.clear();
    if (!text_)
        return false;
    char* at = skip_document_blanks(text_);
    if (!*at)
        return true;
    index open = none;
    char closing = 0; // closing character of the innermost container
    const auto enter = [&](index container) {
        open = container;
        closing = open == none ? 0 : items_[open].type == item_type::object ? '}' : ']';
    };
    do {
        item read{};
        if (closing == '}' && !(at = read_name(at, read.name)))
            return false;
        at = read_item(at, read);
        const index added = at ? items_.add(open, read) : none;
        if (added == none)
            return false;
        if (read.type != item_type::value)
            enter(added);
        at = skip_document_blanks(at);
        while (open != none && *at == closing) {
            enter(items_[open].parent);
            at = skip_document_blanks(at + 1);
        }
        if (open != none && open != added) {
            if (*at != ',')
                return false;
            at = skip_document_blanks(at + 1);
        }
    } while (open != none);
    if (*at)
        return false;

    // Terminate numbers and words, now that the character after them is no longer needed.
    for (index i = 0; i < items_.size(); ++i)
        if (items_[i].type == item_type::value && items_[i].written == form::bare)
            text_[items_[i].value - text_ + items_[i].length] = 0;
    return true;
}

} // namespace tarv_os
