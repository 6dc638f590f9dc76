#include "common/lib/format.h"

#include "common/lib/oid.h"
#include "common/lib/str.h"

#include <algorithm>
#include <cstring>

namespace tarv_os {

namespace {

struct directive {
    bool left = false;  // '-'
    bool zeros = false; // '0'
    char sign = 0;      // '+' or ' '
    bool alternate = false;
    int width = -1;
    int precision = -1;
    bool half = false; // 'h'
    char conversion = 0;
};

constexpr char lower_digits[] = "0123456789abcdef";
constexpr char upper_digits[] = "0123456789ABCDEF";

char* put_hex(char* out, uint8_t byte) {
    *out++ = lower_digits[byte >> 4];
    *out++ = lower_digits[byte & 15];
    return out;
}

bool kept_in_url(char c) {
    constexpr unsigned kept = str::upper_letter | str::lower_letter | str::digit;
    const auto byte = static_cast<uint8_t>(c);
    return (byte < 0x80 && str::char_classes[byte] & kept) || c == '*' || c == '-' || c == '.' ||
           c == '_';
}

// When no space is left, the output must end with a complete character. Returns the length of the
// escapes already written for the character that text[i] belongs to.
size_t escapes_of_cut_character(const char* text, size_t i) {
    const auto byte = [&](size_t at) { return static_cast<uint8_t>(text[at]); };
    size_t bytes = 0;
    while (bytes < 3 && bytes < i && (byte(i - bytes) & 0xc0) == 0x80 && byte(i - bytes - 1) > 0x7f)
        ++bytes;
    return 3 * bytes;
}
size_t escapes_of_cut_character(const char16_t*, size_t) {
    return 0;
}

template <class Unit>
size_t url_encode(const Unit* text, size_t count, char* out, size_t room) {
    char* at = out;
    for (size_t i = 0; i < count && text[i]; ++i) {
        const auto c = static_cast<char>(text[i]);
        const size_t left = room - (at - out);
        if (c == ' ' || kept_in_url(c)) {
            if (left < 1)
                break;
            *at++ = c == ' ' ? '+' : c;
            continue;
        }
        if (left < 3) {
            at -= escapes_of_cut_character(text, i);
            break;
        }
        *at++ = '%';
        *at++ = upper_digits[static_cast<uint8_t>(c) >> 4];
        *at++ = upper_digits[c & 15];
    }
    return at - out;
}

// Writes the eight groups, with "::" for the first run of two or more zeros. At most 39 characters.
char* put_ipv6(char* out, const ip_addr& address) {
    std::array<unsigned, 8> groups;
    for (int i = 0; i < 8; ++i)
        groups[i] = address.bytes[2 * i] << 8 | address.bytes[2 * i + 1];
    int gap = 0;
    while (gap < 7 && (groups[gap] || groups[gap + 1]))
        ++gap;
    bool separated = true; // the last character is a ':', or none is needed
    for (int i = 0; i < 8; ++i) {
        if (i == gap && gap < 7) {
            while (i < 7 && !groups[i + 1])
                ++i;
            out = std::copy_n("::", 2, out);
            separated = true;
            continue;
        }
        if (!separated)
            *out++ = ':';
        out += lib_format(out, 4, "%x", groups[i]);
        separated = false;
    }
    return out;
}

} // namespace

size_t lib_url_encode(const char* text, size_t count, char* out, size_t room) {
    return url_encode(text, count, out, room);
}

size_t lib_url_encode_utf16(const char16_t* units, size_t count, char* out, size_t room) {
    return url_encode(units, count, out, room);
}

size_t lib_url_decode(const char* text, size_t count, char* out, size_t room) {
    const char* const end = text + strnlen(text, count);
    char* at = out;
    while (text < end && at < out + room) {
        const char c = *text++;
        if (c == '+') {
            *at++ = ' ';
        } else if (c == '%' && text < end && *text == '%') {
            *at++ = '%';
            ++text;
        } else if (c == '%' && end - text >= 2) {
            const int byte =
                std::max(str::hex_value(text[0]), 0) << 4 | std::max(str::hex_value(text[1]), 0);
            text += 2;
            if (byte)
                *at++ = static_cast<char>(byte);
        } else {
            *at++ = c;
        }
    }
    return at - out;
}

// Writes pieces, each completely or not at all, to a buffer or a growing string. Output ends at the
// first piece that doesn't fit.
class format_writer {
public:
    format_writer(char* out, size_t max) : out_(out), max_(max) {}
    format_writer(std::string& text, size_t max) : text_(&text), max_(max) {}

    size_t run(const char* format, format_values values);
    bool ended() const { return ended_; }

private:
    char* claim(size_t n);
    void put(std::string_view piece) {
        if (char* at = claim(piece.size()))
            std::copy(piece.begin(), piece.end(), at);
    }
    void fill(char c, int n) {
        if (n <= 0)
            return;
        if (char* at = claim(n))
            std::fill_n(at, n, c);
    }
    // Lets `convert` write into the output, at most as many characters as the directive's width.
    template <class Convert>
    void put_converted(const directive& d, Convert convert);

    const char* parse(const char* format, directive& d);
    void print(const directive& d);
    void print_number(const directive& d);
    void print_hex(const directive& d);
    void print_party_number(const directive& d);
    void print_identifier();
    void print_address(const directive& d);
    void print_time(const directive& d);
    void print_padded(const directive& d, std::string_view prefix, int zeros,
                      std::string_view body);
    void print_text(const directive& d, std::string_view body, std::string_view sign = {});
    void print_text_with_sign(const directive& d, std::string_view body);

    const format_value* next() {
        return used_values_ < values_.size() ? &values_[used_values_++] : nullptr;
    }
    int64_t next_integer() {
        const format_value* value = next();
        return value && value->kind_ == format_value::kind::integer
                   ? static_cast<int64_t>(value->integer_)
                   : 0;
    }
    // The next value if it is of that kind and not null.
    const format_value* next_of(format_value::kind kind) {
        const format_value* value = next();
        return value && value->kind_ == kind && value->pointer_ ? value : nullptr;
    }
    template <class T>
    static const T* pointer(const format_value* value) {
        return value ? static_cast<const T*>(value->pointer_) : nullptr;
    }
    const uint8_t* next_bytes(size_t n) {
        const format_value* value = next_of(format_value::kind::bytes);
        return value && value->size_ >= n ? pointer<uint8_t>(value) : nullptr;
    }

    char* out_ = nullptr;
    std::string* text_ = nullptr;
    size_t max_;
    size_t used_ = 0;
    bool ended_ = false;
    format_values values_;
    size_t used_values_ = 0;
};

char* format_writer::claim(size_t n) {
    if (ended_ || n > max_ - used_) {
        ended_ = true;
        return nullptr;
    }
    used_ += n;
    if (!text_)
        return out_ + used_ - n;
    text_->resize(text_->size() + n);
    return text_->data() + text_->size() - n;
}

template <class Convert>
void format_writer::put_converted(const directive& d, Convert convert) {
    const size_t wanted = d.width >= 0 ? d.width : 1024;
    const size_t room = std::min(wanted, max_ - used_);
    char* at = claim(room);
    if (!at)
        return;
    const size_t unused = room - convert(at, room);
    used_ -= unused;
    if (text_)
        text_->resize(text_->size() - unused);
}

size_t format_writer::run(const char* format, format_values values) {
    values_ = values;
    while (*format && !ended_) {
        const char* directive_at = strchrnul(format, '%');
        put({format, static_cast<size_t>(directive_at - format)});
        format = directive_at;
        if (!*format || !*++format)
            break;
        directive d;
        format = parse(format, d);
        if (d.conversion)
            print(d);
    }
    return used_;
}

const char* format_writer::parse(const char* format, directive& d) {
    auto number = [&] { // leaves `format` at the number's last character
        if (*format == '*')
            return static_cast<int>(next_integer());
        int n = 0;
        for (; *format >= '0' && *format <= '9'; ++format)
            n = n < 100'000'000 ? 10 * n + *format - '0' : n;
        --format;
        return n;
    };
    // Flags, width, precision and length can come in any order.
    for (;; ++format) {
        switch (*format) {
        case '-':
            d.left = true;
            break;
        case '0':
            d.zeros = true;
            break;
        case '+':
            d.sign = '+';
            break;
        case ' ':
            d.sign = d.sign ? d.sign : ' ';
            break;
        case '#':
            d.alternate = true;
            break;
        case 'h':
            d.half = true;
            break;
        case 'l': // ignored: each value knows its size
            break;
        case '.':
            ++format;
            d.precision = std::max(number(), -1);
            break;
        case '*':
        case '1' ... '9':
            d.width = number();
            if (d.width < 0) {
                d.left = true;
                d.width = d.width == INT32_MIN ? INT32_MAX : -d.width;
            }
            break;
        default:
            d.zeros = d.zeros && !d.left;
            d.conversion = *format;
            return *format ? format + 1 : format;
        }
    }
}

void format_writer::print_padded(const directive& d, std::string_view prefix, int zeros,
                                 std::string_view body) {
    const int total = static_cast<int>(prefix.size() + body.size()) + zeros;
    if (!d.left && !d.zeros)
        fill(' ', d.width - total);
    put(prefix);
    if (d.zeros)
        fill('0', d.width - total);
    fill('0', zeros);
    put(body);
    if (d.left)
        fill(' ', d.width - total);
}

void format_writer::print_text(const directive& d, std::string_view body, std::string_view sign) {
    print_padded(d, sign, 0, body.substr(0, d.precision >= 0 ? d.precision : body.npos));
}

// Addresses, times and identifiers print the sign of the directive, as numbers do.
void format_writer::print_text_with_sign(const directive& d, std::string_view body) {
    print_text(d, body, std::string_view(&d.sign, d.sign ? 1 : 0));
}

void format_writer::print_number(const directive& d) {
    const format_value* value = next();
    const bool usable = value && value->kind_ == format_value::kind::integer;
    uint64_t bits = usable ? value->integer_ : 0;
    const int width = d.half ? 16 : usable && value->size_ > 4 ? 64 : 32;
    const int unused = 64 - width;
    bits = bits << unused >> unused;

    const bool is_signed = d.conversion == 'i' || d.alternate;
    const bool negative = is_signed && bits >> (width - 1);
    if (negative)
        bits = (0 - bits) << unused >> unused;

    const unsigned base = d.conversion == 'i' || d.conversion == 'u' ? 10 : 16;
    const char* digits = d.conversion == 'X' ? upper_digits : lower_digits;
    char area[20];
    char* at = area + sizeof area;
    for (uint64_t rest = bits; rest; rest /= base)
        *--at = digits[rest % base];
    if (!bits && d.precision)
        *--at = '0';
    const std::string_view body(at, area + sizeof area - at);

    std::string_view prefix;
    if (negative)
        prefix = "-";
    else if (d.conversion == 'i' && d.sign)
        prefix = std::string_view(&d.sign, 1);
    else if (d.alternate && base == 16 && bits)
        prefix = d.conversion == 'X' ? "0X" : "0x";

    directive padding = d;
    padding.zeros = d.zeros && d.precision < 0;
    print_padded(padding, prefix, std::max(d.precision - static_cast<int>(body.size()), 0), body);
}

void format_writer::print_hex(const directive& d) {
    const format_value* value = next_of(format_value::kind::bytes);
    const auto* bytes = pointer<uint8_t>(value);
    if (!bytes)
        return;
    size_t n = d.precision >= 0 ? d.precision : d.width >= 0 ? d.width / 2 : value->size_;
    n = n == format_value::unbounded ? 0 : std::min(n, value->size_);
    if (!d.alternate) {
        if (char* at = claim(2 * n))
            for (size_t i = 0; i < n; ++i)
                at = put_hex(at, bytes[i]);
        return;
    }
    if (!n)
        return;
    // One line of a dump: up to 16 bytes in groups of four, and the same bytes as characters.
    char* line = claim(69);
    if (!line)
        return;
    std::fill_n(line, 69, ' ');
    for (size_t i = 0; i < std::min<size_t>(n, 16); ++i) {
        put_hex(line + 3 * i + i / 4, bytes[i]);
        line[53 + i] = bytes[i] < 0x20 || bytes[i] >= 0x80 ? '.' : static_cast<char>(bytes[i]);
    }
}

void format_writer::print_party_number(const directive& d) {
    const format_value* value = next_of(format_value::kind::bytes);
    const auto* number = pointer<uint8_t>(value);
    const size_t length =
        number && value->size_ ? std::min<size_t>(number[0], value->size_ - 1) : 0;
    char marks[2];
    size_t marks_size = 0;
    std::string_view digits;
    if (length) {
        static constexpr char types[] = {0, 'I', 'N', 'X', 'S', 0, 'A', 0};
        if (const char type = types[number[1] >> 4 & 7])
            marks[marks_size++] = type;
        const bool has_presentation = !(number[1] & 0x80) && length > 1;
        if (has_presentation && (number[2] & 0x60) == 0x20)
            marks[marks_size++] = 'R';
        const size_t header = has_presentation ? 2 : 1;
        digits = {reinterpret_cast<const char*>(number) + 1 + header, length - header};
    }
    put({marks, marks_size});
    put(digits);
    fill(' ', d.width - static_cast<int>(marks_size + digits.size()));
}

void format_writer::print_identifier() {
    const oid* identifier = pointer<oid>(next_of(format_value::kind::identifier));
    if (!identifier)
        return;
    char area[32 * 11]; // at most 32 arcs, each with a dot and ten digits
    size_t used = 0;
    identifier->each_arc([&](uint32_t arc) {
        used += lib_format(area + used, sizeof area - used, "%s%u", used ? "." : "", arc);
    });
    put({area, used});
}

// A buffer for addresses and times.
struct short_text {
    char area[64];

    template <class... Values>
    std::string_view of(format_for<Values...> format, Values... values) {
        return {area, lib_snprintf(area, sizeof area, format, values...)};
    }
    std::string_view of_ipv4(const uint8_t* b) { return of("%i.%i.%i.%i", b[0], b[1], b[2], b[3]); }
};

void format_writer::print_address(const directive& d) {
    const auto* address = pointer<ip_addr>(next_of(format_value::kind::address));
    if (!address)
        return print_text_with_sign(d, "NULL");
    short_text text;
    if (ip_addr_is_v4_mapped(*address))
        return print_text_with_sign(d, text.of_ipv4(address->v4_bytes()));
    text.area[0] = '[';
    char* end = put_ipv6(text.area + 1, *address);
    *end = ']';
    print_text_with_sign(d, d.alternate ? std::string_view(text.area, end + 1)
                                        : std::string_view(text.area + 1, end));
}

void format_writer::print_time(const directive& d) {
    const auto* t = pointer<std::tm>(next_of(format_value::kind::time));
    if (!t)
        return print_text_with_sign(d, "NULL");
    const int month = t->tm_mon + 1;
    const int year = t->tm_year + 1900;
    short_text text;
    print_text_with_sign(d, d.conversion == 'd'
                                ? text.of("%02i.%02i.%04i-%02i:%02i:%02i", t->tm_mday, month, year,
                                          t->tm_hour, t->tm_min, t->tm_sec)
                                : text.of("%04i%02i%02i-%02i%02i%02i", year, month, t->tm_mday,
                                          t->tm_hour, t->tm_min, t->tm_sec));
}

void format_writer::print(const directive& d) {
    using kind = format_value::kind;
    short_text text;
    // Without a precision, limits the input.
    const size_t count = d.precision >= 0 ? d.precision : 1024;

    switch (d.conversion) {
    case 'i':
    case 'u':
    case 'x':
    case 'X':
    case 'p':
        return print_number(d);
    case 's': {
        const format_value* value = next_of(kind::text);
        const char* source = pointer<char>(value);
        if (!source)
            return print_text(d, "(NULL)");
        const size_t limit = d.precision >= 0 ? d.precision : format_value::unbounded;
        const size_t size =
            value->size_ == format_value::unbounded ? strnlen(source, limit) : value->size_;
        return print_text(d, {source, size});
    }
    case 'c': {
        const char c = static_cast<char>(next_integer());
        return print_text(d, {&c, 1});
    }
    case 'A': {
        const uint8_t* b = next_bytes(4);
        return print_text_with_sign(d, b ? text.of_ipv4(b) : "NULL");
    }
    case 'a':
        return print_address(d);
    case 'm': {
        const uint8_t* b = next_bytes(6);
        return print_text_with_sign(
            d, b ? text.of("%02x-%02x-%02x-%02x-%02x-%02x", b[0], b[1], b[2], b[3], b[4], b[5])
                 : "NULL");
    }
    case 'd':
    case 'D':
        return print_time(d);
    case 'I': {
        const format_value* value = next_of(kind::text);
        const char* id = pointer<char>(value);
        const size_t size = id ? strnlen(id, std::min<size_t>(value->size_, 8)) : 0;
        return print_text_with_sign(d, size ? std::string_view(id, size) : "*");
    }
    case 'o':
        return print_identifier();
    case 'n':
        return print_party_number(d);
    case 't':
        return fill(' ', static_cast<int>(next_integer()));
    case 'H':
        return print_hex(d);
    case 'N':
    case 'S': {
        const format_value* value = next_of(kind::utf16);
        const auto* units = pointer<char16_t>(value);
        if (!units)
            return print_text(directive{}, "(NULL)");
        return put_converted(d, [&](char* at, size_t room) {
            return str::n_ucs2_to_utf8(units, std::min(count, value->size_), at, room);
        });
    }
    case 'E':
    case 'e': {
        const format_value* value = next_of(kind::text);
        const char* source = pointer<char>(value);
        if (!source)
            return print_text(directive{}, "(NULL)");
        return put_converted(d, [&](char* at, size_t room) {
            const size_t size = std::min(count, value->size_);
            return d.conversion == 'E' ? lib_url_encode(source, size, at, room)
                                       : lib_url_decode(source, size, at, room);
        });
    }
    case 'U': {
        const format_value* value = next_of(kind::utf16);
        const auto* units = pointer<char16_t>(value);
        if (!units)
            return;
        const bool measured = value->size_ != format_value::unbounded;
        const size_t limit = d.precision >= 0 ? d.precision
                             : d.width >= 0   ? d.width
                             : measured       ? value->size_
                                              : 0;
        const size_t size = std::min(limit, value->size_);
        return put_converted(
            d, [&](char* at, size_t room) { return lib_url_encode_utf16(units, size, at, room); });
    }
    default: // every other character stands for itself
        return print_text(d, {&d.conversion, 1});
    }
}

size_t lib_vformat(char* out, size_t max, const char* format, format_values values) {
    return format_writer(out, max).run(format, values);
}

size_t lib_vsnprintf(char* out, size_t size, const char* format, format_values values) {
    if (!size)
        return 0;
    const size_t length = lib_vformat(out, size - 1, format, values);
    out[length] = 0;
    return length;
}

std::string lib_vstring(const char* format, format_values values) {
    std::string text;
    format_writer(text, INT32_MAX).run(format, values);
    return text;
}

trace_text& trace_text::vprint(const char* format, format_values values) {
    format_writer writer(text_, limit_ - text_.size());
    writer.run(format, values);
    overflowed_ |= writer.ended();
    return *this;
}

} // namespace tarv_os
