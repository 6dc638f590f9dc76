// Arguments of operations known only to devices of the same vendor. Texts are UTF-8. A short length
// field may limit a text to less than its declared upper bound.
#pragma once

#include "common/protocol/h323/h450/h450_types.h"

namespace tarv_os::h450 {

struct TarvelonicsMedia : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 coder{this, "coder"};
    asn1_int16 packet{this, "packet"};
    asn1_boolean sc{this, "sc"};
    asn1_boolean cn{this, "cn"};
    asn1_int rtpRoundTripAverage{this, "rtpRoundTripAverage", 32};
    asn1_int rtpRoundTripMaximum{this, "rtpRoundTripMaximum", 32};
    asn1_int rtpJitterAverage{this, "rtpJitterAverage", 32};
    asn1_int rtpJitterMaximum{this, "rtpJitterMaximum", 32};
    asn1_int rtpPacketLoss{this, "rtpPacketLoss", 32};
    asn1_boolean srtp{optional(), "srtp"};
    asn1_extension_marker more{this};
};

struct TarvelonicsVideo : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 coder{this, "coder"};
    asn1_extension_marker more{this};
};

struct TarvelonicsMediaInfoArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    TarvelonicsMedia primaryReceive{optional(), "primaryReceive"};
    TarvelonicsMedia primaryTransmit{optional(), "primaryTransmit"};
    asn1_extension_marker more{this};
    TarvelonicsVideo videoReceive{this, "videoReceive"};
    TarvelonicsVideo videoTransmit{this, "videoTransmit"};
};

struct TarvelonicsRemoteControlArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_choice control{this, "control", 2, extensible};
    asn1_extension_marker more{this};
    asn1_int8 digit{this, "digit"};
};

struct TarvelonicsHandoverArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_string context{this, "context", 0, 128, 7};
    asn1_extension_marker more{this};
};
using TarvelonicsHandoverCompleteArgs = TarvelonicsHandoverArgs;

struct TarvelonicsDataArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_string data{this, "data", 0, 1024, 16};
    asn1_extension_marker more{this};
};

struct TarvelonicsLocationArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_array id{this, "id", 16};
    asn1_extension_marker more{this};
};

struct TarvelonicsMessageArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    EndpointAddress from{optional(), "from"};
    EndpointAddress to{optional(), "to"};
    asn1_int16 kind{optional(), "type"};
    asn1_octet_string data{this, "data"};
    asn1_extension_marker more{this};
    asn1_int16 priority{this, "priority"};
};

struct TarvelonicsPBXControlArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 control{this, "control"};
    asn1_extension_marker more{this};
};

struct TarvelonicsPresenceArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 status{this, "status"};
    asn1_int16 activity{optional(), "activity"};
    asn1_octet_string note{optional(), "note", 0, 256, 16};
    asn1_extension_marker additions{this};
    asn1_octet_string contact{this, "contact"};
    EndpointAddress endpoint{this, "endpoint"};
    asn1_boolean more{this, "more"};
};

struct TarvelonicsPresenceSubscribeArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_boolean eventlist{optional(), "eventlist"};
    asn1_extension_marker more{this};
    asn1_boolean off{this, "off"};
};

struct TarvelonicsDialogInfoSubscribeArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_boolean sip{optional(), "sip"};
    asn1_extension_marker more{this};
    asn1_boolean off{this, "off"};
};

struct TarvelonicsIMArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_string sender{optional(), "sender", 0, 128, 7};
    asn1_int16 kind{optional(), "type"};
    asn1_octet_string data{this, "data", 0, 512, 16};
    asn1_extension_marker more{this};
    asn1_octet_string subject{this, "subject", 0, 128, 7};
    asn1_octet_string participants{this, "participants", 0, 512, 7};
    asn1_boolean typing{this, "typing"};
};

struct TarvelonicsMonitorAllowArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int allow_flags{this, "allow_flags"};
    asn1_extension_marker more{this};
};

struct TarvelonicsMonitorGroupArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_string group_name{this, "group_name", 0, 256, 8};
    asn1_extension_marker more{this};
};

// Common part of a soft key event and a status line update, which name its components differently.
struct remotecc_details : asn1_sequence {
    remotecc_details(asn1_place place, const char* name, std::array<const char*, 4> names)
        : asn1_sequence(place, name), text1(this, names[0], 0, 256, 8),
          text2(optional(), names[1], 0, 256, 8), number1(optional(), names[2]),
          number2(optional(), names[3]) {}
    asn1_octet_string text1, text2;
    asn1_int16 number1, number2;
    asn1_extension_marker more{this};
};

struct TarvelonicsRemoteccRequestArgs : asn1_sequence {
    enum command_id { softkey_event = 2, statusline_update = 6 };
    using asn1_sequence::asn1_sequence;
    asn1_choice command{this, "command", 2, extensible};
    asn1_extension_marker more{this};
    remotecc_details softkeyEventMsg{
        this, "softkeyEventMsg", {"softkeyevent", "userdata", "linenumber", "softkeyid"}};
    remotecc_details statuslineUpdateReq{
        this, "statuslineUpdateReq", {"action", "statustext", "displaytimeout", "priority"}};
};

struct TarvelonicsWaitingCallArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int callId{this, "callId"};
    asn1_int callState{this, "callState"};
    EndpointAddress calling{optional(), "calling"};
    asn1_word_string callingName{optional(), "callingName", 1, 256, 9};
    asn1_int8 sig{optional(), "sig"};
    asn1_extension_marker more{this};
};

} // namespace tarv_os::h450
