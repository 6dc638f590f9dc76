// The media lines that the session of a call has had so far.
#pragma once

#include "common/lib/str.h"
#include "common/voip/media/channels.h"

#include <string>
#include <vector>

namespace tarv_os {

// An answer has a line for each of the offer's, in their order, and a later offer one for each that
// the session has (RFC 3264, sections 6 and 8). Phones may end a call in which they don't match. So
// all that is sent is fitted to what the peer has said last, wherever it comes from.
class sip_session_streams {
public:
    void note(str::view peers_description, const channels& record);

    enum class source : uint8_t {
        record,     // written here: it can't answer what has no name here, such as text
        other_side, // the text of the call's other party, who may have had more streams, or fewer
    };
    enum class role : bool { offer, answer };
    std::string fit(std::string description, source from, role as) const;

private:
    struct stream {
        std::string kind;    // "m=audio"
        std::string refusal; // its line, with port 0
        bool named = false;  // the record has a coder for it
    };

    std::vector<stream> streams_;
};

} // namespace tarv_os
