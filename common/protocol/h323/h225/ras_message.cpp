#include "common/protocol/h323/h225/ras_message.h"

#include "common/lib/asn1/per.h"
#include "common/protocol/h323/h225/ras_types.h"

namespace tarv_os {

namespace {

using namespace h225;

// ---- Shared by several messages

void put_one(asn1_context& c, const TransportAddresses& list, const transport_address& address) {
    list.put(c, 1);
    list.item.put(c, address);
}

void put_own_data(asn1_context& c, const NonStandardParameter& field, const packet& data) {
    if (!data.empty() || !field.is_optional())
        field.put_own(c, data);
}

packet get_own_data(asn1_context& c, const NonStandardParameter& field) {
    return is_same_vendor(field.get_maker(c)) ? packet(field.data.get(c)) : packet();
}

void put_alternate(asn1_context& c, const AltGKInfo& info,
                   const std::optional<alternate_gatekeeper>& alternate) {
    if (!alternate)
        return;
    const AlternateGK& first = info.alternateGatekeeper.item;
    info.put(c);
    info.alternateGatekeeper.put(c, 1);
    first.put(c);
    first.rasAddress.put(c, alternate->address);
    first.gatekeeperIdentifier.put(c, alternate->id);
    first.needToRegister.put(c, true);
    first.priority.put_int(c, 0);
    info.altGKisPermanent.put(c, false);
}

std::optional<alternate_gatekeeper> get_alternate(asn1_context& c, const AltGKInfo& info) {
    const AlternateGK& first = info.alternateGatekeeper.item;
    if (!first.is_present(c))
        return {};
    return alternate_gatekeeper{first.rasAddress.get(c), first.gatekeeperIdentifier.get(c)};
}

void put_call(asn1_context& c, const auto& m, const asn1_boolean& answered,
              const ras::call_names& call) {
    m.endpointIdentifier.put(c, call.endpoint_id);
    m.callReferenceValue.put_int(c, call.reference);
    m.conferenceID.put(c, call.conference_id);
    m.callIdentifier.put(c, call.call_id);
    answered.put(c, call.answered);
}

ras::call_names get_call(asn1_context& c, const auto& m, const asn1_boolean& answered) {
    const guid conference = get_guid(m.conferenceID, c).value_or(guid{});
    return {m.endpointIdentifier.get(c), static_cast<uint16_t>(m.callReferenceValue.get_int(c)),
            conference, get_guid(m.callIdentifier.guid, c).value_or(conference), answered.get(c)};
}

// ---- Each kind of message: its descriptor, and functions to write and read its values

// Of a list that is read without a loop, only the first element is used.

template <class Body>
struct form;

template <>
struct form<ras::gatekeeper_request> {
    static constexpr auto& m = RasMessage.gatekeeperRequest;
    static void put(asn1_context& c, const ras::gatekeeper_request& grq) {
        m.rasAddress.put(c, grq.ras_address);
        m.endpointType.put(c, grq.endpoint);
        m.gatekeeperIdentifier.put(c, grq.gatekeeper_id);
        m.endpointAlias.put_aliases(c, grq.aliases);
        if (!grq.has_password)
            return;
        m.authenticationCapability.put(c, 1);
        m.authenticationCapability.item.put_int(c, AuthenticationMechanism::pwdHash);
        m.algorithmOIDs.put(c, 1);
        m.algorithmOIDs.item.put(c, hmac_sha1_96());
    }
    static void get(asn1_context& c, ras::gatekeeper_request& grq) {
        grq.ras_address = m.rasAddress.get(c);
        grq.endpoint = m.endpointType.get(c);
        grq.gatekeeper_id = m.gatekeeperIdentifier.get(c);
        grq.aliases = m.endpointAlias.get_aliases(c);
        grq.has_password = m.authenticationCapability.is_present(c);
    }
};

template <>
struct form<ras::gatekeeper_confirm> {
    static constexpr auto& m = RasMessage.gatekeeperConfirm;
    static void put(asn1_context& c, const ras::gatekeeper_confirm& gcf) {
        m.gatekeeperIdentifier.put(c, gcf.gatekeeper_id);
        m.rasAddress.put(c, gcf.ras_address);
        if (gcf.wants_password)
            m.authenticationMode.put_int(c, AuthenticationMechanism::pwdHash);
    }
    static void get(asn1_context& c, ras::gatekeeper_confirm& gcf) {
        gcf.gatekeeper_id = m.gatekeeperIdentifier.get(c);
        gcf.ras_address = m.rasAddress.get(c);
        gcf.wants_password = m.authenticationMode.get_int(c) != AuthenticationMechanism::dhExch;
    }
};

template <>
struct form<ras::gatekeeper_reject> {
    static constexpr auto& m = RasMessage.gatekeeperReject;
    static void put(asn1_context& c, const ras::gatekeeper_reject& grj) {
        m.rejectReason.put_int(c, GatekeeperReject::resourceUnavailable);
        put_alternate(c, m.altGKInfo, grj.alternate);
    }
    static void get(asn1_context& c, ras::gatekeeper_reject& grj) {
        grj.alternate = get_alternate(c, m.altGKInfo);
    }
};

template <>
struct form<ras::registration_request> {
    static constexpr auto& m = RasMessage.registrationRequest;
    static void put(asn1_context& c, const ras::registration_request& rrq) {
        m.discoveryComplete.put(c, false);
        put_one(c, m.callSignalAddress, rrq.call_address);
        put_one(c, m.rasAddress, rrq.ras_address);
        m.terminalType.put(c, rrq.endpoint);
        m.terminalAlias.put_aliases(c, rrq.aliases);
        m.gatekeeperIdentifier.put(c, rrq.gatekeeper_id);
        m.endpointVendor.put(c, rrq.vendor);
        m.timeToLive.put_int(c, static_cast<int32_t>(rrq.time_to_live));
        m.keepAlive.put(c, rrq.keep_alive);
        m.endpointIdentifier.put(c, rrq.endpoint_id);
        m.willSupplyUUIEs.put(c, false);
    }
    static void get(asn1_context& c, ras::registration_request& rrq) {
        rrq.call_address = m.callSignalAddress.item.get(c);
        rrq.ras_address = m.rasAddress.item.get(c);
        rrq.endpoint = m.terminalType.get(c);
        rrq.aliases = m.terminalAlias.get_aliases(c);
        rrq.gatekeeper_id = m.gatekeeperIdentifier.get(c);
        rrq.vendor = m.endpointVendor.get(c);
        rrq.time_to_live = m.timeToLive.get_int(c);
        rrq.keep_alive = m.keepAlive.get(c);
        rrq.endpoint_id = m.endpointIdentifier.get(c);
    }
};

template <>
struct form<ras::registration_confirm> {
    static constexpr auto& m = RasMessage.registrationConfirm;
    static void put(asn1_context& c, const ras::registration_confirm& rcf) {
        put_one(c, m.callSignalAddress, rcf.call_address);
        m.terminalAlias.put_aliases(c, rcf.aliases);
        m.gatekeeperIdentifier.put(c, rcf.gatekeeper_id);
        m.endpointIdentifier.put(c, rcf.endpoint_id);
        if (rcf.time_to_live)
            m.timeToLive.put_int(c, static_cast<int32_t>(*rcf.time_to_live));
        m.willRespondToIRR.put(c, false);
        if (rcf.pregranted) {
            m.preGrantedARQ.put(c);
            for (const asn1* grant = m.preGrantedARQ.first(); grant; grant = grant->next())
                grant->put_int(c, true);
        }
        if (rcf.maintain_connection)
            m.maintainConnection.put(c, true);
    }
    static void get(asn1_context& c, ras::registration_confirm& rcf) {
        rcf.maker = m.nonStandardData.get_maker(c);
        rcf.call_address = m.callSignalAddress.item.get(c);
        rcf.aliases = m.terminalAlias.get_aliases(c);
        rcf.gatekeeper_id = m.gatekeeperIdentifier.get(c);
        rcf.endpoint_id = m.endpointIdentifier.get(c);
        if (m.timeToLive.is_present(c))
            rcf.time_to_live = m.timeToLive.get_int(c);
        rcf.pregranted = m.preGrantedARQ.makeCall.get(c) && m.preGrantedARQ.answerCall.get(c);
        rcf.maintain_connection = m.maintainConnection.get(c);
    }
};

template <>
struct form<ras::registration_reject> {
    static constexpr auto& m = RasMessage.registrationReject;
    static void put(asn1_context& c, const ras::registration_reject& rrj) {
        m.rejectReason.put_int(c, rrj.reason);
        put_alternate(c, m.altGKInfo, rrj.alternate);
    }
    static void get(asn1_context& c, ras::registration_reject& rrj) {
        rrj.reason = static_cast<uint8_t>(m.rejectReason.get_int(c));
        rrj.alternate = get_alternate(c, m.altGKInfo);
    }
};

template <>
struct form<ras::unregistration_request> {
    static constexpr auto& m = RasMessage.unregistrationRequest;
    static void put(asn1_context& c, const ras::unregistration_request& urq) {
        put_one(c, m.callSignalAddress, urq.call_address);
        m.endpointIdentifier.put(c, urq.endpoint_id);
        if (urq.register_again)
            m.reason.put_int(c, UnregistrationRequest::reregistrationRequired);
    }
    static void get(asn1_context& c, ras::unregistration_request& urq) {
        urq.call_address = m.callSignalAddress.item.get(c);
        urq.endpoint_id = m.endpointIdentifier.get(c);
        urq.register_again = m.reason.is_present(c) &&
                             m.reason.get_int(c) == UnregistrationRequest::reregistrationRequired;
    }
};

struct form_without_values {
    static void put(asn1_context&, const auto&) {}
    static void get(asn1_context&, auto&) {}
};

template <>
struct form<ras::unregistration_confirm> : form_without_values {
    static constexpr auto& m = RasMessage.unregistrationConfirm;
};

template <>
struct form<ras::admission_request> {
    static constexpr auto& m = RasMessage.admissionRequest;
    static void put(asn1_context& c, const ras::admission_request& arq) {
        put_call(c, m, m.answerCall, arq.call);
        m.callType.put_int(c, CallType::pointToPoint);
        m.destinationInfo.put_aliases(c, arq.destination);
        m.srcInfo.put_aliases(c, arq.source);
        m.activeMC.put(c, false);
        m.canMapAlias.put(c, false);
        m.willSupplyUUIEs.put(c, false);
    }
    static void get(asn1_context& c, ras::admission_request& arq) {
        arq.call = get_call(c, m, m.answerCall);
        arq.destination = m.destinationInfo.get_aliases(c);
        arq.source = m.srcInfo.get_aliases(c);
    }
};

template <>
struct form<ras::admission_confirm> {
    static constexpr auto& m = RasMessage.admissionConfirm;
    static void put(asn1_context& c, const ras::admission_confirm& acf) {
        m.callModel.put_int(c, CallModel::gatekeeperRouted);
        m.destCallSignalAddress.put(c, acf.destination);
        m.willRespondToIRR.put(c, false);
        m.uuiesRequested.put(c);
        for (const asn1* kind = m.uuiesRequested.first(); kind; kind = kind->next())
            kind->put_int(c, false);
    }
    static void get(asn1_context& c, ras::admission_confirm& acf) {
        acf.destination = m.destCallSignalAddress.get(c);
    }
};

template <>
struct form<ras::admission_reject> {
    static constexpr auto& m = RasMessage.admissionReject;
    static void put(asn1_context& c, const ras::admission_reject& arj) {
        m.rejectReason.put_int(c, arj.reason);
    }
    static void get(asn1_context& c, ras::admission_reject& arj) {
        arj.reason = static_cast<uint8_t>(m.rejectReason.get_int(c));
    }
};

template <>
struct form<ras::bandwidth_request> {
    static constexpr auto& m = RasMessage.bandwidthRequest;
    static void put(asn1_context& c, const ras::bandwidth_request& brq) {
        put_call(c, m, m.answeredCall, brq.call);
    }
    static void get(asn1_context& c, ras::bandwidth_request& brq) {
        brq.call = get_call(c, m, m.answeredCall);
    }
};

template <>
struct form<ras::bandwidth_confirm> : form_without_values {
    static constexpr auto& m = RasMessage.bandwidthConfirm;
};

template <>
struct form<ras::disengage_request> {
    static constexpr auto& m = RasMessage.disengageRequest;
    static void put(asn1_context& c, const ras::disengage_request& drq) {
        put_call(c, m, m.answeredCall, drq.call);
        m.disengageReason.put_int(c, DisengageRequest::normalDrop);
    }
    static void get(asn1_context& c, ras::disengage_request& drq) {
        drq.call = get_call(c, m, m.answeredCall);
    }
};

template <>
struct form<ras::disengage_confirm> : form_without_values {
    static constexpr auto& m = RasMessage.disengageConfirm;
};

template <>
struct form<ras::disengage_reject> {
    static constexpr auto& m = RasMessage.disengageReject;
    static void put(asn1_context& c, const ras::disengage_reject&) {
        m.rejectReason.put_int(c, DisengageReject::notRegistered);
    }
    static void get(asn1_context&, ras::disengage_reject&) {}
};

template <>
struct form<ras::info_request> {
    static constexpr auto& m = RasMessage.infoRequest;
    static void put(asn1_context& c, const ras::info_request& irq) {
        m.callReferenceValue.put_int(c, 0);
        m.replyAddress.put(c, irq.reply_address);
    }
    static void get(asn1_context& c, ras::info_request& irq) {
        irq.reply_address = m.replyAddress.get(c);
    }
};

template <>
struct form<ras::info_response> {
    static constexpr auto& m = RasMessage.infoRequestResponse;
    static void put(asn1_context& c, const ras::info_response& irr) {
        m.endpointType.put(c, irr.endpoint);
        m.endpointIdentifier.put(c, irr.endpoint_id);
        m.rasAddress.put(c, irr.ras_address);
        put_one(c, m.callSignalAddress, irr.call_address);
    }
    static void get(asn1_context& c, ras::info_response& irr) {
        irr.endpoint = m.endpointType.get(c);
        irr.endpoint_id = m.endpointIdentifier.get(c);
        irr.ras_address = m.rasAddress.get(c);
        irr.call_address = m.callSignalAddress.item.get(c);
    }
};

template <>
struct form<ras::vendor_message> : form_without_values {
    static constexpr auto& m = RasMessage.nonStandardMessage;
};

// ---- Whole messages. Version, bandwidth and own data are handled here for all kinds.

template <class Body>
packet encode_ras(uint16_t number, const Body& body, const h235_credentials& credentials,
                  bool trace) {
    int room = 300;
    if constexpr (requires { body.own_data; })
        room += body.own_data.length();
    if constexpr (requires { body.aliases; })
        room += body.aliases.length();
    if constexpr (requires { body.endpoint; })
        for (const std::string& prefix : body.endpoint.prefixes)
            room += 4 + static_cast<int>(prefix.size());
    auto c = asn1_context_per::for_message(room, trace);

    const auto& m = RasMessage.choose(c, form<Body>::m);
    m.requestSeqNum.put_int(c, number);
    if constexpr (requires { body.version; })
        m.protocolIdentifier.put_version(c, body.version);
    if constexpr (requires { body.bandwidth; })
        m.bandWidth.put_int(c, static_cast<int32_t>(body.bandwidth));
    if constexpr (requires { body.own_data; })
        put_own_data(c, m.nonStandardData, body.own_data);
    form<Body>::put(c, body);

    if constexpr (requires { m.cryptoTokens; }) {
        m.cryptoTokens.put_token(c, credentials);
        const packet message = c.encode(RasMessage);
        const int position = m.cryptoTokens.hash_position(c);
        if (!message || position < 0)
            return message;
        std::vector<uint8_t> octets(message.length());
        message.look_head(octets.data(), message.length());
        h235_sign(octets, position, credentials.key);
        return packet(byte_view(octets));
    }
    return c.encode(RasMessage);
}

template <class Body>
bool read_ras(asn1_context& c, ras_message& message) {
    const auto& m = form<Body>::m;
    if (!m.is_present(c))
        return false;
    Body& body = message.body.emplace<Body>();
    message.number = static_cast<uint16_t>(m.requestSeqNum.get_int(c));
    if constexpr (requires { body.version; })
        body.version = m.protocolIdentifier.get_version(c);
    if constexpr (requires { body.bandwidth; })
        body.bandwidth = m.bandWidth.get_int(c);
    if constexpr (requires { body.own_data; })
        body.own_data = get_own_data(c, m.nonStandardData);
    form<Body>::get(c, body);
    if constexpr (requires { m.cryptoTokens; })
        message.tokens = m.cryptoTokens.get_tokens(c);
    return true;
}

template <class... Bodies>
bool read_any_ras(asn1_context& c, ras_message& message, const std::variant<Bodies...>&) {
    return (read_ras<Bodies>(c, message) || ...);
}

} // namespace

packet ras_encode(uint16_t number, const ras_body& body, const h235_credentials& credentials,
                  bool trace) {
    return std::visit([&](auto& kind) { return encode_ras(number, kind, credentials, trace); },
                      body);
}

std::optional<ras_message> ras_message::decode(const packet& octets, room for_values, bool trace) {
    auto context = for_values == room::limited
                       ? asn1_context_per(400, 2400, trace)
                       : asn1_context_per::for_message(octets.length(), trace);
    if (const int left = context.decode(RasMessage, octets)) {
        debug::printf("in.left()=%i", left);
        return {};
    }
    ras_message message{.octets = octets};
    if (!read_any_ras(context, message, message.body))
        return {};
    return message;
}

} // namespace tarv_os
