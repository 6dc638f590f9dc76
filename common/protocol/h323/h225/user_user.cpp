#include "common/protocol/h323/h225/user_user.h"

#include "common/lib/asn1/per.h"
#include "common/protocol/h323/h225/call_types.h"

namespace tarv_os {

namespace {

using namespace h225;

oid qsig_protocol() {
    return oid_make(1, 3, 12, 9);
}

// Calls with_body(descriptor), unless the body has no contents.
template <class With>
void visit_body(h225_body body, With with_body) {
    const H323_MESSAGE_BODY& bodies = h323_UserInformation.h323_uu_pdu.h323_message_body;
    switch (body) {
    case h225_body::setup:
        return with_body(bodies.setup);
    case h225_body::call_proceeding:
        return with_body(bodies.callProceeding);
    case h225_body::connect:
        return with_body(bodies.connect);
    case h225_body::alerting:
        return with_body(bodies.alerting);
    case h225_body::information:
        return with_body(bodies.information);
    case h225_body::release_complete:
        return with_body(bodies.releaseComplete);
    case h225_body::facility:
        return with_body(bodies.facility);
    case h225_body::progress:
        return with_body(bodies.progress);
    case h225_body::status:
        return with_body(bodies.status);
    case h225_body::status_inquiry:
        return with_body(bodies.statusInquiry);
    case h225_body::setup_acknowledge:
        return with_body(bodies.setupAcknowledge);
    case h225_body::notify:
        return with_body(bodies.notify);
    case h225_body::empty:
    case h225_body::unknown:
        return;
    }
}

// ---- Writing

class user_user_writer {
public:
    user_user_writer(asn1_context& context, const user_user& element)
        : context_(context), from_(element), media_(element.media) {}

    void put_pdu(const H323_UU_PDU& pdu) const {
        pdu.put(context_);
        if (!from_.own_data.empty())
            pdu.nonStandardData.put_own(context_, from_.own_data);
        put_packets(pdu.h4501SupplementaryService, from_.h450);
        if (from_.has_media)
            pdu.h245Tunneling.put(context_, media_.tunneling);
        put_packets(pdu.h245Control, media_.h245);
        put_qsig(pdu.tunnelledSignallingMessage);
        if (from_.ras)
            pdu.seqOfGenericData.put_ras(context_, from_.ras);
        else
            pdu.seqOfGenericData.put_efc(context_, media_.efc_command);
    }

    void put_user_data(const USER_DATA& data) const {
        const byte_view all = from_.user_data;
        if (all.size() < 2 || all.size() - 1 > data.user_information.upper)
            return;
        data.put(context_);
        data.protocol_discriminator.put_int(context_, all[0]);
        data.user_information.put(context_, all.subspan(1));
    }

    template <class Body>
    void put_body(const Body& body) const {
        body.protocolIdentifier.put_version(context_, from_.version);
        body.callIdentifier.put(context_, from_.call_id.value_or(call_identifier{}));
        if constexpr (requires { body.destinationInfo; })
            body.destinationInfo.put(context_, from_.endpoint);
        if constexpr (requires { body.conferenceID; })
            if (from_.conference_id || !body.conferenceID.is_optional())
                body.conferenceID.put(context_, from_.conference_id.value_or(call_identifier{}));
        if constexpr (requires { body.multipleCalls; }) {
            body.multipleCalls.put(context_, false);
            body.maintainConnection.put(context_, false);
        }
        if constexpr (requires { body.presentationIndicator; }) {
            put_number(body.presentationIndicator, from_.presentation);
            put_number(body.screeningIndicator, from_.screening);
        }
        if constexpr (requires { body.reason; })
            put_number(body.reason, from_.reason);
        if constexpr (requires { body.alertingAddress; })
            put_party(body.alertingAddress, from_.destination);
        if constexpr (requires { body.connectedAddress; })
            put_party(body.connectedAddress, from_.destination);
        if constexpr (std::is_same_v<Body, Setup_UUIE>)
            put_setup(body);
        put_media(body);
    }

private:
    void put_setup(const Setup_UUIE& setup) const {
        put_party(setup.sourceAddress, from_.source);
        setup.sourceInfo.put(context_, from_.endpoint);
        put_party(setup.destinationAddress, from_.destination);
        if (from_.destination_address)
            setup.destCallSignalAddress.put(context_, *from_.destination_address);
        if (from_.source_address)
            setup.sourceCallSignalAddress.put(context_, *from_.source_address);
        setup.activeMC.put(context_, false);
        setup.conferenceGoal.put_int(context_, from_.call_independent
                                                   ? Setup_UUIE::callIndependentSupplementaryService
                                                   : Setup_UUIE::create);
        setup.callType.put_int(context_, CallType::pointToPoint);
        setup.mediaWaitForConnect.put(context_, false);
        setup.canOverlapSend.put(context_, from_.can_overlap_send);
        if (from_.hop_count)
            setup.hopCount.put_int(context_, *from_.hop_count - 1);
        if (media_.symmetric_operation)
            setup.symmetricOperationRequired.put(context_);
        setup.desiredFeatures.put_efc(context_, media_.efc_features);
        setup.supportedFeatures.put_efc(context_, media_.efc_features);
    }

    template <class Body>
    void put_media(const Body& body) const {
        if constexpr (requires { body.h245Address; })
            if (media_.h245_port)
                body.h245Address.put(context_, {media_.h245_addr, media_.h245_port});
        if constexpr (requires { body.fastStart; })
            put_packets(body.fastStart, media_.fast_start);
        if constexpr (requires { body.fastConnectRefused; })
            if (media_.fast_connect_refused)
                body.fastConnectRefused.put(context_);
        if constexpr (requires { body.featureSet; })
            if (media_.efc_features || media_.replaces_features) {
                body.featureSet.put(context_);
                body.featureSet.replacementFeatureSet.put(context_, media_.replaces_features);
                body.featureSet.supportedFeatures.put_efc(context_, media_.efc_features);
            }
    }

    void put_party(const SeqOfAliasAddress& aliases, const h225_party& party) const {
        const bool digits = NumberDigits::can_hold(party.digits);
        const bool url = !party.url.empty() && party.url.size() <= aliases.item.url_ID.upper;
        const int count = digits + !party.name.empty() + url;
        if (!count)
            return;
        aliases.put(context_, count);
        aliases.for_each(context_, [&, &alias = aliases.item](int i) {
            if (digits && i == 0)
                alias.choose(context_, alias.e164).put(context_, party.digits);
            else if (url && i == count - 1)
                alias.choose(context_, alias.url_ID).put(context_, party.url);
            else
                alias.choose(context_, alias.h323_ID)
                    .put(context_, party.name.view().substr(0, alias.h323_ID.upper));
        });
    }

    void put_qsig(const TunnelledSignallingMessage& tunnel) const {
        if (from_.qsig.empty())
            return;
        const TunnelledProtocol::Id& id = tunnel.tunnelledProtocolID.id;
        tunnel.put(context_);
        tunnel.tunnelledProtocolID.put(context_);
        id.choose(context_, id.tunnelledProtocolObjectID).put(context_, qsig_protocol());
        put_packets(tunnel.messageContent, from_.qsig);
    }

    void put_packets(const OctetStrings& list, const packet_list& packets) const {
        if (!packets.empty())
            list.put_all(context_, packets,
                         [&](auto& item, const packet& p) { item.put_packet(context_, p); });
    }

    void put_number(const asn1& field, std::optional<uint8_t> value) const {
        if (value)
            field.put_int(context_, *value);
    }

    asn1_context& context_;
    const user_user& from_;
    const h323_media_message& media_;
};

// Upper estimate of the encoded size.
int room_for(const user_user& element) {
    int octets = 400 + element.own_data.length() + element.ras.length();
    for (const packet_list* list :
         {&element.h450, &element.qsig, &element.media.fast_start, &element.media.h245})
        for (const packet& p : *list)
            octets += 4 + p.length();
    return octets;
}

// ---- Reading

class user_user_reader {
public:
    user_user_reader(asn1_context& context, user_user& element)
        : context_(context), to_(element), media_(element.media) {}

    void get_pdu(const H323_UU_PDU& pdu) const {
        if (is_same_vendor(pdu.nonStandardData.get_maker(context_)))
            to_.own_data = packet(pdu.nonStandardData.data.get(context_));
        to_.h450 = get_packets(pdu.h4501SupplementaryService);
        to_.has_media = pdu.h245Tunneling.is_present(context_);
        media_.tunneling = pdu.h245Tunneling.get(context_);
        media_.h245 = get_packets(pdu.h245Control);
        const TunnelledSignallingMessage& tunnel = pdu.tunnelledSignallingMessage;
        if (tunnel.tunnelledProtocolID.id.tunnelledProtocolObjectID.get(context_) ==
            qsig_protocol())
            to_.qsig = get_packets(tunnel.messageContent);
        media_.efc_command = pdu.seqOfGenericData.get_efc(context_);
        to_.ras = pdu.seqOfGenericData.get_ras(context_);
    }

    void get_user_data(const USER_DATA& data) const {
        if (!data.is_present(context_))
            return;
        const auto discriminator =
            static_cast<uint8_t>(data.protocol_discriminator.get_int(context_));
        const byte_view information = data.user_information.get(context_);
        to_.user_data = octets(&discriminator, 1);
        to_.user_data.append(information.data(), information.size());
    }

    template <class Body>
    void get_body(const Body& body) const {
        to_.version = body.protocolIdentifier.get_version(context_);
        to_.call_id = get_guid(body.callIdentifier.guid, context_);
        if constexpr (requires { body.destinationInfo; })
            to_.endpoint = body.destinationInfo.get(context_);
        if constexpr (requires { body.conferenceID; })
            to_.conference_id = get_guid(body.conferenceID, context_);
        if constexpr (requires { body.presentationIndicator; }) {
            to_.presentation = get_number(body.presentationIndicator);
            to_.screening = get_number(body.screeningIndicator);
        }
        if constexpr (requires { body.reason; })
            to_.reason = get_number(body.reason);
        if constexpr (requires { body.alertingAddress; })
            to_.destination = get_party(body.alertingAddress);
        if constexpr (requires { body.connectedAddress; })
            to_.destination = get_party(body.connectedAddress);
        if constexpr (std::is_same_v<Body, Setup_UUIE>)
            get_setup(body);
        get_media(body);
        to_.tokens = body.cryptoTokens.get_tokens(context_);
    }

private:
    void get_setup(const Setup_UUIE& setup) const {
        to_.source = get_party(setup.sourceAddress);
        to_.endpoint = setup.sourceInfo.get(context_);
        to_.destination = get_party(setup.destinationAddress);
        if (setup.destCallSignalAddress.is_present(context_))
            to_.destination_address = setup.destCallSignalAddress.get(context_);
        if (setup.sourceCallSignalAddress.is_present(context_))
            to_.source_address = setup.sourceCallSignalAddress.get(context_);
        to_.call_independent = setup.conferenceGoal.get_int(context_) ==
                               Setup_UUIE::callIndependentSupplementaryService;
        to_.can_overlap_send = // older peers can't announce it, but may still send more digits
            !setup.canOverlapSend.is_present(context_) || setup.canOverlapSend.get(context_);
        if (const auto held = get_number(setup.hopCount))
            to_.hop_count = *held + 1;
        media_.symmetric_operation = setup.symmetricOperationRequired.is_present(context_);
        get_features(setup);
    }

    void get_h245_address(const TransportAddress& from) const {
        const transport_address h245 = from.get(context_);
        media_.h245_addr = h245.ip;
        media_.h245_port = h245.port;
    }

    template <class Body>
    void get_media(const Body& body) const {
        if constexpr (requires { body.h245Address; })
            get_h245_address(body.h245Address);
        if constexpr (requires { body.startedH245Address; })
            get_h245_address(body.startedH245Address);
        if constexpr (requires { body.fastStart; })
            media_.fast_start = get_packets(body.fastStart);
        if constexpr (requires { body.fastConnectRefused; })
            media_.fast_connect_refused = body.fastConnectRefused.is_present(context_);
        if constexpr (requires { body.featureSet; }) {
            media_.replaces_features = body.featureSet.replacementFeatureSet.get(context_);
            get_features(body.featureSet);
        }
    }

    void get_features(const auto& lists) const {
        media_.efc_features = lists.neededFeatures.get_efc(context_) |
                              lists.desiredFeatures.get_efc(context_) |
                              lists.supportedFeatures.get_efc(context_);
    }

    // Uses the first alias of each kind.
    h225_party get_party(const SeqOfAliasAddress& aliases) const {
        h225_party party;
        aliases.get_all(context_, [&](const AliasAddress& alias) {
            if (party.digits.empty())
                party.digits = up_to_zero(alias.get_digits(context_));
            if (!party.name)
                party.name = alias.get_name(context_);
            for (const asn1_ia5_string* kind : {&alias.url_ID, &alias.email_ID})
                if (!party.url && kind->is_present(context_))
                    party.url = kind->get(context_);
        });
        return party;
    }

    packet_list get_packets(const OctetStrings& list) const {
        packet_list packets;
        list.get_all(context_, [&](auto& item) { packets.add(packet(item.get(context_))); });
        return packets;
    }

    std::optional<uint8_t> get_number(const asn1& field) const {
        if (!field.is_present(context_))
            return {};
        return static_cast<uint8_t>(field.get_int(context_));
    }

    asn1_context& context_;
    user_user& to_;
    h323_media_message& media_;
};

} // namespace

encoded_user_user user_user_encode(const user_user& element, generic_layout layout,
                                   const h235_credentials& credentials, bool trace) {
    const H323_UserInformation& root = h323_UserInformation;
    const H323_MESSAGE_BODY& bodies = root.h323_uu_pdu.h323_message_body;
    auto context = asn1_context_per::for_message(room_for(element), trace);
    context.user = layout == generic_layout::published;

    const user_user_writer writer(context, element);
    const CryptoTokens* tokens = nullptr;
    root.put(context);
    writer.put_pdu(root.h323_uu_pdu);
    writer.put_user_data(root.user_data);
    if (element.body == h225_body::empty)
        bodies.choose(context, bodies.empty);
    visit_body(element.body, [&](const auto& body) {
        writer.put_body(bodies.choose(context, body));
        tokens = &body.cryptoTokens;
        tokens->put_token(context, credentials);
    });
    packet octets = context.encode(root);
    return {std::move(octets), tokens ? tokens->hash_position(context) : -1};
}

std::optional<user_user> user_user_decode(const packet& octets, generic_layout layout, bool trace) {
    const H323_UserInformation& root = h323_UserInformation;
    auto context = asn1_context_per::for_message(octets.length(), trace);
    context.user = layout == generic_layout::published;
    const int left = context.decode(root, octets);
    if (left < 0) {
        debug::printf("H323 decode error=%i", left);
        return {};
    }
    if (left > 0)
        debug::printf("H323 decode warning=%i", left);

    const int body = root.h323_uu_pdu.h323_message_body.get_int(context);
    user_user element{.body = std::min(static_cast<h225_body>(body), h225_body::unknown)};
    const user_user_reader reader(context, element);
    reader.get_pdu(root.h323_uu_pdu);
    reader.get_user_data(root.user_data);
    visit_body(element.body, [&](const auto& fields) { reader.get_body(fields); });
    return element;
}

} // namespace tarv_os
