// Passwords in memory. They are encrypted, and decrypted only for a single computation.
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/str.h"

namespace tarv_os {

// A random key for each run of the process. It exists only in memory.
const std::array<uint8_t, 16>& sip_password_key();

// A decrypted password. The destructor overwrites it.
class sip_clear_password {
public:
    sip_clear_password(const sip_clear_password&) = delete;
    sip_clear_password& operator=(const sip_clear_password&) = delete;
    ~sip_clear_password();

    std::string_view view() const { return text_in(bytes_); }

private:
    friend class sip_password;
    explicit sip_clear_password(byte_view hidden);

    std::vector<uint8_t> bytes_;
};

// A password encrypted with sip_password_key(). Only its first 32 bytes are kept.
class sip_password {
public:
    static constexpr size_t max_length = 32;

    sip_password() = default; // creates an empty password
    static sip_password protect(str::view clear);
    // Takes an encrypted password, as carried in events.
    static sip_password from_protected(byte_view bytes);

    bool empty() const { return bytes_.empty(); }
    byte_view protected_bytes() const { return bytes_; }
    sip_clear_password reveal() const { return sip_clear_password(bytes_); }

    friend bool operator==(const sip_password&, const sip_password&) = default;

private:
    std::vector<uint8_t> bytes_;
};

} // namespace tarv_os
