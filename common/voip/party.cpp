#include "common/voip/party.h"

#include "common/lib/bytes.h"
#include "common/lib/str.h"

namespace tarv_os {

// ---- Names

ucs2_text::ucs2_text(std::u16string_view source) {
    if (!source.empty())
        units_ = octets(source.data(), 2 * source.size());
}

ucs2_text ucs2_text::from_utf8(std::string_view source, size_t max_units) {
    return std::u16string_view(str::utf8_to_ucs2(source, max_units));
}

std::string ucs2_text::utf8() const {
    return str::ucs2_to_utf8(view());
}

// ---- Numbers

constexpr size_t max_octets = 255;

static std::string_view characters(std::span<const uint8_t> octets) {
    return {reinterpret_cast<const char*>(octets.data()), octets.size()};
}

party_number::party_number(std::span<const uint8_t> octets) {
    if (!octets.empty())
        replace(0, 0, characters(octets));
}

party_number::party_number(uint8_t octet3, std::string_view digits) {
    if (digits.size() >= max_octets)
        return;
    replace(0, 0, characters({&octet3, 1}));
    replace(1, 0, digits);
}

template <class Character>
static party_number read_digits(std::string octets, std::basic_string_view<Character> text,
                                size_t capacity) {
    for (const Character c : text) {
        const bool dialled = (c >= '0' && c <= '9') || c == '*' || c == '#';
        if (!dialled || octets.size() + 1 >= capacity)
            break;
        octets += static_cast<char>(c);
    }
    return party_number(byte_view(octets));
}

static constexpr std::string_view restricted_header{"\0\xa0", 2};

party_number party_number::from_text(std::string_view text, size_t capacity) {
    switch (text.empty() ? 0 : text[0]) {
    case 'R':
        return read_digits(std::string(restricted_header), text.substr(1), capacity);
    case 'I':
        return read_digits({static_cast<char>(international)}, text.substr(1), capacity);
    case '+':
        return read_digits({static_cast<char>(international_e164)}, text.substr(1), capacity);
    default:
        return read_digits({static_cast<char>(unknown)}, text, capacity);
    }
}

party_number party_number::from_ucs2(std::u16string_view text, size_t capacity) {
    if (text.starts_with(u'R'))
        return read_digits(std::string(restricted_header), text.substr(1), capacity);
    return read_digits({static_cast<char>(unknown)}, text, capacity);
}

std::span<const uint8_t> party_number::view() const {
    return std::span(octets_.data(), octets_.size()).subspan(*this ? 1 : 0);
}

std::string_view party_number::digits() const {
    return characters(view().subspan(std::min(length(), has_octet3a() ? 2 : 1)));
}

bool party_number::is_restricted() const {
    return has_octet3a() && (octets_[2] & 0x60) == 0x20;
}

party_number party_number::if_digits() const {
    return digits().empty() ? party_number() : *this;
}

void party_number::replace(size_t position, size_t count, std::string_view by) {
    std::string made(1, '\0');
    made.append(characters(view())).replace(1 + position, count, by);
    if (made.size() > 1 + max_octets)
        return;
    made[0] = static_cast<char>(made.size() - 1);
    octets_ = octets(made.data(), made.size());
}

void party_number::append(std::string_view digits) {
    if (digits.empty())
        return;
    if (*this)
        replace(length(), 0, digits);
    else
        *this = party_number(unknown, digits);
}

void party_number::append(const party_number& other) {
    if (*this)
        append(other.digits());
    else
        *this = other.if_digits();
}

void party_number::prefix(std::string_view digits) {
    if (*this)
        replace(length() - digit_count(), 0, digits);
    else
        append(digits);
}

void party_number::strip_digits(int n) {
    const int count = digit_count();
    replace(length() - count, std::clamp(n, 0, count), "");
}

void party_number::set_restricted(bool on) {
    if (!has_octet3a()) {
        if (!on)
            return;
        const char header[] = {static_cast<char>(octet3() & 0x7f), '\xa0'};
        replace(0, std::min(length(), 1), {header, sizeof header});
        return;
    }
    const auto octet3a = static_cast<char>((octets_[2] & ~0x60) | (on ? 0x20 : 0));
    replace(1, 1, {&octet3a, 1});
}

void party_number::drop_octet3a() {
    if (!*this || octet3() & 0x80)
        return;
    const auto octet3 = static_cast<char>(this->octet3() | 0x80);
    replace(0, has_octet3a() ? 2 : 1, {&octet3, 1});
}

party_number_order party_number_compare(const party_number& a, const party_number& b) {
    const std::string_view digits = a.digits();
    const std::string_view others = b.digits();
    const auto [x, y] = std::ranges::mismatch(digits, others);
    return {.difference = x != digits.end() && y != others.end() ? *x - *y : 0,
            .longer = a.digit_count() - b.digit_count()};
}

prefix_match party_number_prefix_match(const party_number& a, const party_number& b) {
    const party_number_order order = party_number_compare(a, b);
    if (order.difference)
        return prefix_match::none;
    return order.longer >= 0 ? prefix_match::match : prefix_match::more_digits_wanted;
}

sig_party sig_party::from_text(std::string_view text) {
    sig_party made{.number = party_number::from_text(text, 1 + max_octets)};
    if (made.number.digits() == text) // a leading '+' is no digit: names may begin with it
        made.number = made.number.if_digits();
    else
        made = {.name = ucs2_text::from_utf8(text)};
    return made;
}

// ---- Other elements made of a text

octets pstring_from_text(const char* text, size_t capacity) {
    const str::view characters = text;
    return characters.empty() ? octets() : octets(text, std::min(characters.size(), capacity - 1));
}

octets ie_from_text(const char* text, uint8_t first, size_t capacity) {
    if (!text)
        return {};
    octets made(&first, 1);
    made.append(text, std::min(strlen(text), capacity - 2));
    return made;
}

// ---- Causes

struct cause_name {
    uint8_t value;
    const char* text;
};

static constexpr cause_name cause_names[] = {
    {1, "Unallocated (unassigned) number"},
    {2, "No route to specified transit network"},
    {3, "No route to destination"},
    {4, "Send special information tone"},
    {5, "Misdialled trunk prefix"},
    {6, "Channel unacceptable"},
    {7, "Call awarded and being delivered in an established channel"},
    {8, "Pre-Emption"},
    {9, "Pre-Emption, Circuit reserved for reuse"},
    {16, "Normal call clearing"},
    {17, "User busy"},
    {18, "No user responding"},
    {19, "No answer from user (user alerted)"},
    {20, "Subscriber Absent"},
    {21, "Call rejected"},
    {22, "Number changed"},
    {26, "Non-selected user clearing"},
    {27, "Destination out of order"},
    {28, "Invalid number format (incomplete number)"},
    {29, "Facility rejected"},
    {30, "Response to STATUS ENQUIRY"},
    {31, "Normal, unspecified"},
    {34, "No circuit/channel available"},
    {38, "Network out of order"},
    {41, "Temporary failure"},
    {42, "Switching equipment congestion"},
    {43, "Access information discarded"},
    {44, "Requested circuit/channel not available"},
    {47, "Resource unavailable, unspecified"},
    {49, "Quality of service unavailable"},
    {50, "Requested facility not subscribed"},
    {52, "Outgoing calls barred"},
    {53, "Outgoing calls barred within CUG"},
    {54, "Incoming calls barred"},
    {55, "Incoming calls barred within CUG"},
    {57, "Bearer capability not authorized"},
    {58, "Bearer capability not presently available"},
    {62, "Inconsistent designated outgoing access info/subscriber class"},
    {63, "Service or option not available, unspecified"},
    {65, "Bearer capability not implemented"},
    {66, "Channel type not implemented"},
    {69, "Requested facility not implemented"},
    {70, "Only restricted digital information bearer capability is available"},
    {79, "Service or option not implemented, unspecified"},
    {81, "Invalid call reference value"},
    {82, "Identified channel does not exist"},
    {83, "A suspended call exists, but this call identity does not"},
    {84, "Call identity in use"},
    {85, "No call suspended"},
    {86, "Call having the requested call identity has been cleared"},
    {87, "User not member of CUG"},
    {88, "Incompatible destination"},
    {90, "Non existent CUG"},
    {91, "Invalid transit network selection"},
    {95, "Invalid message, unspecified"},
    {96, "Mandatory information element is missing"},
    {97, "Message type non-existent or not implemented"},
    {98, "Message not compatible with call state or non-existent or not implemented"},
    {99, "Information element non-existent or not implemented"},
    {100, "Invalid information element contents"},
    {101, "Message not compatible with call state"},
    {102, "Recovery on time expiry"},
    {103, "Parameter non-existent or not implemented, passed on"},
    {110, "Inconsistency in data"},
    {111, "Protocol error, unspecified"},
    {127, "Interworking, unspecified"},
};

uint8_t cause_ie::value() const {
    const size_t at = octets[0] & 0x80 ? 1 : 2;
    return at < length ? octets[at] & 0x7f : 0;
}

bool cause_ie::is(uint8_t value) const {
    return (empty() ? cause_normal : this->value()) == (value & 0x7f);
}

std::string cause_ie::text() const {
    return empty() ? "No cause" : cause_text(value());
}

std::string cause_text(uint8_t value) {
    const auto* found = std::ranges::find(cause_names, value & 0x7f, &cause_name::value);
    return found == std::end(cause_names) ? lib_string("Unknown cause 0x%02X", value & 0x7f)
                                          : found->text;
}

bool cause_in_failure_set(const cause_ie& cause, failure_causes which) {
    static constexpr uint8_t failures[] = {1, 2, 3, 18, 34, 38, 41, 42, 44, 47, 49};
    const uint8_t value = cause.value();
    return std::ranges::count(failures, value) &&
           (which == failure_causes::all || value >= cause_no_circuit);
}

} // namespace tarv_os
