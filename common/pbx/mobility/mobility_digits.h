// Interprets the keys of a mobile phone.
//
//   the R-key   holds or retrieves; where it could mean several things, a feature digit follows
//   A0...B      the calling number of the next call; without digits it is withheld
//   C           a key digit follows, and then digits that are scrambled with it
#pragma once

#include "common/voip/party.h"

#include <optional>

namespace tarv_os {

class mobility_digits {
public:
    class listener {
    public:
        virtual bool on_r_key() = 0; // false: a feature digit must follow
        virtual void on_feature(char digit) = 0;
        virtual bool on_plain_key() = 0; // any other key, not yet interpreted; false: ignore it
        virtual void on_digit(char digit) = 0;
        // The mobile has used a scramble key that the fork doesn't allow.
        virtual void on_wrong_key() = 0;

    protected:
        ~listener() = default;
    };

    // `max_scramble_key` is the highest key with which the mobile may scramble the digits that it
    // sends. 0: it may not scramble them.
    mobility_digits(listener& to, std::string r_key, uint8_t max_scramble_key)
        : to_(to), r_key_(std::move(r_key)), max_key_(max_scramble_key) {}

    void press(char key);
    void feature(char digit);
    void end_scrambling() { decoding_ = false; }

    // The number that the mobile has given by "A0...B"; empty if it has given none.
    const party_number& calling_number() const { return collected_; }
    void forget_calling_number() { collected_ = {}; }

private:
    void plain(char key);
    void letter(char key);
    std::optional<char> decode(char digit); // the unscrambled digit; none for the key digit itself

    listener& to_;
    const std::string r_key_;
    size_t matched_ = 0;          // characters of the R-key; all while a feature digit is awaited
    const uint8_t max_key_;       // the highest scramble key allowed; 0: none
    uint8_t key_ = 0;             // the scramble key that the mobile has chosen
    std::optional<int> previous_; // none until the key digit has come
    bool decoding_ = false;
    bool collecting_ = false;
    char kind_ = 0; // the first key after A, which gives the following keys their meaning
    party_number collected_;
};

} // namespace tarv_os
