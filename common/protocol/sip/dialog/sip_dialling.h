// The digits of a call: the state of overlap dialling, and the digits that wait to be sent.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

// The digits that wait to be sent. Each digit is sent when the peer has answered the previous one.
// Digits beyond the limit are lost.
class sip_digit_queue {
public:
    explicit sip_digit_queue(size_t limit) : limit_(limit) {}

    void add(std::string_view digits) { digits_ += digits.substr(0, limit_ - digits_.size()); }
    char take() { // returns the oldest digit, or 0
        const char first = digits_[0];
        digits_.erase(0, 1);
        return first;
    }
    void clear() { digits_.clear(); }
    bool empty() const { return digits_.empty(); }

private:
    const size_t limit_;
    std::string digits_;
};

class sip_dialling {
public:
    // ---- Outgoing calls

    void add_complete(bool complete) { number_complete_ |= complete; }
    // True if the number is complete, or if the peer needs no more digits.
    bool number_complete() const { return number_complete_; }
    // Notes that no INVITE is open, and that the next INVITE needs more digits.
    void await_digits() { awaits_digits_ = true; }
    bool awaits_digits() const { return awaits_digits_; }
    void stop_awaiting() { awaits_digits_ = false; }

    // ---- Incoming calls: the call layer needs no more digits

    void proceed() { proceeds_ = true; }
    bool proceeds() const { return proceeds_; }

    // Digits sent in NOTIFYs to a peer that has subscribed to key presses.
    sip_digit_queue overlap{31};
    sip_digit_queue dtmf{255}; // digits sent in INFOs

private:
    bool number_complete_ = false;
    bool awaits_digits_ = false;
    bool proceeds_ = false;
};

} // namespace tarv_os
