#include "common/voip/cause_names.h"

#include "common/lib/format.h"

#include <algorithm>

namespace tarv_os {

struct cause_name {
    uint8_t value;
    const char* text;
    // Text for SIP peers and call records. If null, they get the cause's number.
    const char* external_text = text;
};

static constexpr cause_name cause_names[] = {
    {1, "Unallocated (unassigned) number"},
    {2, "No route to specified transit network"},
    {3, "No route to destination"},
    {4, "Send special information tone", nullptr},
    {5, "Misdialled trunk prefix", nullptr},
    {6, "Channel unacceptable"},
    {7, "Call awarded and being delivered in an established channel",
     "Call awarded and being deliverd in an established channel"},
    {8, "Pre-Emption", nullptr},
    {9, "Pre-Emption, Circuit reserved for reuse", nullptr},
    {16, "Normal call clearing"},
    {17, "User busy"},
    {18, "No user responding"},
    {19, "No answer from user (user alerted)"},
    {20, "Subscriber Absent", nullptr},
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
    {47, "Resource unavailable, unspecified", "Resources unavailable, unspecified"},
    {49, "Quality of service unavailable"},
    {50, "Requested facility not subscribed"},
    {52, "Outgoing calls barred"},
    {53, "Outgoing calls barred within CUG"},
    {54, "Incoming calls barred", nullptr},
    {55, "Incoming calls barred within CUG", nullptr},
    {57, "Bearer capability not authorized"},
    {58, "Bearer capability not presently available", "Bearer capabliity not presently available"},
    {62, "Inconsistent designated outgoing access info/subscriber class", nullptr},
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
    {87, "User not member of CUG", nullptr},
    {88, "Incompatible destination"},
    {90, "Non existent CUG", nullptr},
    {91, "Invalid transit network selection"},
    {95, "Invalid message, unspecified"},
    {96, "Mandatory information element is missing"},
    {97, "Message type non-existent or not implemented"},
    {98, "Message not compatible with call state or non-existent or not implemented",
     "Message not compatible with call state or not implemented"},
    {99, "Information element non-existent or not implemented"},
    {100, "Invalid information element contents"},
    {101, "Message not compatible with call state"},
    {102, "Recovery on time expiry", "Recovery on timer expiry"},
    {103, "Parameter non-existent or not implemented, passed on", nullptr},
    {110, "Inconsistency in data", nullptr},
    {111, "Protocol error, unspecified"},
    {127, "Interworking, unspecified", "Internetworking, unspecified"},
};

std::string cause_text(uint8_t value) {
    const auto* found = std::ranges::find(cause_names, value & 0x7f, &cause_name::value);
    return found == std::end(cause_names) ? lib_string("Unknown cause 0x%02X", value & 0x7f)
                                          : found->text;
}

std::string external_cause_text(uint8_t value) {
    const auto* found = std::ranges::find(cause_names, value, &cause_name::value);
    return found == std::end(cause_names) || !found->external_text ? std::to_string(value)
                                                                   : found->external_text;
}

} // namespace tarv_os
