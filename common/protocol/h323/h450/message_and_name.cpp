// Waiting messages (H.450.7) and names (H.450.8).
#include "common/lib/str.h"
#include "common/protocol/h323/h450/h450_operation.h"
#include "common/voip/fty/fty_presence.h"

namespace tarv_os::h450 {

namespace {

// ---- Waiting messages

struct MsgCentreId : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_int16 integer{this, "integer"};
    EndpointAddress partyNumber{this, "partyNumber"};
    asn1_ia5_string numericString{this, "numericString", 1, 10, 4, 4, numeric_characters};
};

struct for_user : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    EndpointAddress servedUserNr{this, "servedUserNr"};
};

template <class Head>
struct at_centre : Head {
    using Head::Head;
    asn1_enumerated basicService{this, "basicService", 40};
    MsgCentreId msgCentreId{this->optional(), "msgCentreId"};
};

template <class Head>
struct waiting_messages : at_centre<Head> {
    using at_centre<Head>::at_centre;
    asn1_int16 nbOfMessages{this->optional(), "nbOfMessages"};
    EndpointAddress originatingNr{this->optional(), "originatingNr"};
    asn1_ia5_string timestamp{this->optional(), "timestamp", 12, 19, 3};
    asn1_int priority{this->optional(), "priority", 4};
    SeqOfH450MixedExtension extensionArgs{this->optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};
using MWIActivateArg = waiting_messages<for_user>;
using MWIInterrogateResElt = waiting_messages<asn1_sequence>;

struct MWIDeactivateArg : at_centre<for_user> {
    using at_centre::at_centre;
    asn1_boolean callbackReq{optional(), "callbackReq"};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

const MWIActivateArg mwiActivateArg{asn1_root, "mwiActivateArg"};
const MWIDeactivateArg mwiDeactivateArg{asn1_root, "mwiDeactivateArg"},
    mwiInterrogateArg{asn1_root, "mwiInterrogateArg"};
const asn1_list<MWIInterrogateResElt> mwiInterrogateRes{asn1_root, "mwiInterrogateRes",
                                                        asn1_count{6, 1}, "seq"};
const SeqOfH450MixedExtension mwiDummyRes{asn1_root, "mwiDummyRes"};

void map_centre(fields& f, const auto& type, auto& e) {
    const MsgCentreId& centre = type.msgCentreId;
    f(type.basicService, e.basic_service);
    if (!f.reading() && !e.message_centre.empty())
        centre.choose(f.context(), centre.partyNumber);
    if (centre.is_present(f.context()))
        f(centre.partyNumber, e.message_centre);
}

void map_messages(fields& f, const auto& type, fty_event_mwi_activate& e) {
    constexpr uint16_t no_priority = 0xffff;
    const asn1_ia5_string& stamp = type.timestamp;
    map_centre(f, type, e);
    f(type.nbOfMessages, e.number);
    f(type.originatingNr, e.originating);
    f.when(e.priority < 10, type.priority, e.priority, no_priority);
    if (stamp.is_present(f.context()))
        e.time_stamp = up_to_zero(stamp.get(f.context()));
    else if (e.time_stamp.size() >= stamp.lower && e.time_stamp.size() <= stamp.upper)
        stamp.put(f.context(), e.time_stamp.view());
}

void map_indication(fields& f, fty_event_mwi_activate& e) {
    f(mwiActivateArg.servedUserNr, e.served_user);
    map_messages(f, mwiActivateArg, e);
}

constexpr auto map_mailbox = [](fields& f, const MWIDeactivateArg& arg, auto& e) {
    using namespace mwi_callback;
    f(arg.servedUserNr, e.served_user);
    map_centre(f, arg, e);
    if (arg.callbackReq.is_present(f.context()))
        e.callback_request = arg.callbackReq.get(f.context()) ? wanted : not_wanted;
    else if (e.callback_request != unspecified)
        f.write_only(arg.callbackReq, e.callback_request == wanted);
};

constexpr auto map_no_extensions = [](fields& f, const SeqOfH450MixedExtension& res, auto&) {
    if (!f.reading())
        res.put(f.context(), 0);
};

// The ASN.1 list needs at least one element, so a result without messages has no value.
void map_all_messages(fields& f, fty_event_mwi_interrogate_result& e) {
    if (!f.reading() && e.messages.empty())
        f.result = fields::outcome::no_value;
    else
        f.list(mwiInterrogateRes, e.messages, 64,
               [&](const auto& res, auto& messages) { map_messages(f, res, messages); });
}

// ---- Names

struct some_name : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_octet_string simpleName{this, "simpleName", 1, 50, 6};
    asn1_word_string extendedName{this, "extendedName", 1, 256, 9};
};

struct NamePresentationAllowed : some_name {
    using some_name::some_name;
    asn1_extension_marker more{this};
};

struct NamePresentationRestricted : some_name {
    using some_name::some_name;
    asn1_null restrictedNull{this, "restrictedNull"};
    asn1_extension_marker more{this};
};

struct NameId : asn1_choice {
    using asn1_choice::asn1_choice;
    NamePresentationAllowed namePresentationAllowed{this, "namePresentationAllowed"};
    NamePresentationRestricted namePresentationRestricted{this, "namePresentationRestricted"};
    asn1_null nameNotAvailable{this, "nameNotAvailable"};
    asn1_extension_marker more{this};
};

struct NameIdentificationArg : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NameId name{this, "name"};
    SeqOfH450MixedExtension extensionArg{optional(), "extensionArg"};
    asn1_extension_marker more{this};
};

const NameIdentificationArg nameIdentificationArg{asn1_root, "nameIdentificationArg"};

void map_name(fields& f, fty_event_name_identification& e) {
    constexpr size_t longest = 511;
    asn1_context& context = f.context();
    const NameId& id = nameIdentificationArg.name;
    if (f.reading())
        e.restricted = id.is_chosen(context, id.namePresentationRestricted);
    const some_name& name = e.restricted
                                ? static_cast<const some_name&>(id.namePresentationRestricted)
                                : id.namePresentationAllowed;
    if (f.reading()) {
        const std::string received =
            name.simpleName.is_present(context)
                ? str::latin1_to_utf8(up_to_zero(name.simpleName.get(context).characters()))
                : str::ucs2_to_utf8(name.extendedName.get(context), longest);
        if (!up_to_zero(received).empty())
            e.name = up_to_zero(received);
    } else if (ucs2_text units = ucs2_text::from_utf8(e.name)) {
        f(id.choose(context, name).choose(context, name.extendedName), units);
    } else {
        id.choose(context, id.nameNotAvailable);
    }
}

// Names of the calling, alerting, connected and busy party. The operation's code is the kind in the
// event.
operation naming(int code) {
    using named = fty_event_name_identification;
    return {code, notification,
            where(&named::kind, code, as<named>(&nameIdentificationArg, map_name))};
}

} // namespace

operations message_and_name_operations() {
    return {
        naming(name_kind::calling),
        naming(name_kind::alerting),
        naming(name_kind::connected),
        naming(name_kind::busy),
        {80, awaited, as<fty_event_mwi_activate>(&mwiActivateArg, map_indication),
         as<fty_event_mwi_activate_result>(mwiDummyRes, map_no_extensions)},
        {81, awaited, as<fty_event_mwi_deactivate>(mwiDeactivateArg, map_mailbox),
         as<fty_event_mwi_deactivate_result>(mwiDummyRes, map_no_extensions)},
        {82, awaited, as<fty_event_mwi_interrogate>(mwiInterrogateArg, map_mailbox),
         as<fty_event_mwi_interrogate_result>(&mwiInterrogateRes, map_all_messages)},
    };
}

} // namespace tarv_os::h450
