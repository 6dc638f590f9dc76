// An independent fax terminal (spandsp) and an independent line coder (libtiff).
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

namespace far {

using row = std::string; // one character per pixel: ' ' or '#'
using page = std::vector<row>;

// Convert pages to and from coded lines as in SFF: the first bit is the lowest, and there is no
// EOL.
std::vector<std::string> encode_lines(const page& rows);
page decode_lines(const std::vector<std::string>& lines, size_t width);

// Sends and receives bare IFP packets of T.38 version 0, in fine resolution.
class fax {
public:
    struct settings {
        bool ecm = false;
        bool data_in_end_marks = false;
    };
    // A terminal without pages is the called side, and receives.
    fax(const std::vector<page>& to_send, settings how);
    fax(const fax&) = delete;
    ~fax();

    void tick(); // lets 20 ms pass
    void receive(uint16_t number, const std::string& ifp);
    std::deque<std::string> sent;

    bool ended() const { return result_ >= 0; }
    std::string outcome() const; // "OK" or an error
    std::string peer_identity() const;
    int bit_rate() const;
    std::vector<page> received() const;

private:
    struct terminal;
    terminal* terminal_;
    const std::string file_;
    int result_ = -1;
};

} // namespace far
