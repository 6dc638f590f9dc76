#include "common/protocol/h323/h245/h245_message.h"

#include "common/lib/asn1/per.h"
#include "common/protocol/h323/h245/h245_data_type.h"
#include "common/protocol/h323/h245/message_types.h"

namespace tarv_os {

namespace h245 {
namespace {

constexpr const RequestMessage& request = control_message.requestMessage;
constexpr const ResponseMessage& response = control_message.responseMessage;
constexpr const CommandMessage& command = control_message.commandMessage;
constexpr const IndicationMessage& indication = control_message.indicationMessage;

constexpr int first_dynamic_type = 96;

// ---- Shared by messages and fast start elements

void put_if(asn1_context& context, const asn1_boolean& flag, std::optional<bool> value) {
    if (value)
        flag.put(context, *value);
}

std::optional<bool> get_if(const asn1_context& context, const asn1_boolean& flag) {
    return flag.is_present(context) ? std::optional(flag.get(context)) : std::nullopt;
}

void put_rtp(asn1_context& context, const H2250LogicalChannelParameters& type,
             const h245_rtp_parameters& rtp) {
    type.sessionID.put_int(context, rtp.session);
    type.mediaChannel.put(context, rtp.media);
    put_if(context, type.mediaGuaranteedDelivery, rtp.media_guaranteed);
    type.mediaControlChannel.put(context, rtp.control);
    put_if(context, type.mediaControlGuaranteedDelivery, rtp.control_guaranteed);
    put_if(context, type.silenceSuppression, rtp.silence);
    if (is_dynamic_payload_type(rtp.payload_type))
        type.dynamicRTPPayloadType.put_int(context, rtp.payload_type - first_dynamic_type);
}

std::optional<h245_rtp_parameters> get_rtp(const asn1_context& context,
                                           const H2250LogicalChannelParameters& type) {
    if (!type.is_present(context))
        return {};
    h245_rtp_parameters rtp{.session = static_cast<uint8_t>(type.sessionID.get_int(context)),
                            .media = type.mediaChannel.get(context),
                            .media_guaranteed = get_if(context, type.mediaGuaranteedDelivery),
                            .control = type.mediaControlChannel.get(context),
                            .control_guaranteed =
                                get_if(context, type.mediaControlGuaranteedDelivery),
                            .silence = get_if(context, type.silenceSuppression)};
    if (type.dynamicRTPPayloadType.is_present(context))
        rtp.payload_type = first_dynamic_type + type.dynamicRTPPayloadType.get_int(context);
    return rtp;
}

bool put_channel(asn1_context& context, const h245_open_channel& channel) {
    const OpenLogicalChannel& type = request.openLogicalChannel;
    const auto& forward = type.forwardLogicalChannelParameters;
    const auto put_direction = [&](const auto& direction) {
        const auto& multiplex = direction.multiplexParameters;
        if (channel.rtp)
            put_rtp(context, multiplex.choose(context, multiplex.h2250LogicalChannelParameters),
                    *channel.rtp);
        return data_type_encode(context, direction.dataType, channel.data);
    };
    type.put(context);
    type.forwardLogicalChannelNumber.put_int(context, channel.number);
    forward.put(context);
    if (channel.reverse || !channel.rtp)
        forward.multiplexParameters.choose(context, forward.multiplexParameters.none);
    if (!channel.h235_key.empty()) {
        type.encryptionSync.put(context);
        type.encryptionSync.syncFlag.put_int(context, 0);
        type.encryptionSync.h235Key.put(context, channel.h235_key);
    }
    if (!channel.reverse)
        return put_direction(forward);
    forward.dataType.choose(context, forward.dataType.nullData);
    type.reverseLogicalChannelParameters.put(context);
    return put_direction(type.reverseLogicalChannelParameters);
}

uint16_t channel_of(const asn1_context& context, const about_channel& message) {
    return static_cast<uint16_t>(message.forwardLogicalChannelNumber.get_int(context));
}

h245_open_channel get_channel(const asn1_context& context) {
    const OpenLogicalChannel& type = request.openLogicalChannel;
    const auto& forward = type.forwardLogicalChannelParameters;
    const auto& reverse = type.reverseLogicalChannelParameters;
    h245_open_channel channel{.number = channel_of(context, type),
                              .reverse = forward.dataType.nullData.is_present(context) &&
                                         reverse.is_present(context)};
    const auto get_direction = [&](const auto& direction) {
        channel.data = data_type_decode(context, direction.dataType);
        channel.rtp = get_rtp(context, direction.multiplexParameters.h2250LogicalChannelParameters);
    };
    if (channel.reverse)
        get_direction(reverse);
    else
        get_direction(forward);
    if (type.encryptionSync.is_present(context))
        channel.h235_key = octets(type.encryptionSync.h235Key.get(context));
    return channel;
}

// ---- Writing

class message_writer {
public:
    explicit message_writer(asn1_context& context) : context_(context) {}

    bool operator()(const h245_other&) { return false; }

    bool operator()(const h245_capability_set& set) {
        const auto& type = begin(request, request.terminalCapabilitySet);
        type.sequenceNumber.put_int(context_, set.sequence);
        type.protocolIdentifier.put(context_, oid_make(0, 0, 8, 245, 0, 10));
        if (set.table.empty())
            return true;
        bool complete = true;
        type.capabilityTable.put_all(context_, set.table, [&](auto& item, auto& entry) {
            item.put(context_);
            item.capabilityTableEntryNumber.put_int(context_, entry.number);
            complete &= capability_encode(context_, item.capability, entry);
        });
        type.capabilityDescriptors.put(context_, 1);
        type.capabilityDescriptors.get_all(
            context_, [&](auto& descriptor) { put_descriptor(descriptor, set.alternatives); });
        return complete;
    }
    bool operator()(const h245_capability_ack& ack) {
        return put_numbered(response, response.terminalCapabilitySetAck, ack.sequence);
    }
    bool operator()(const h245_capability_request&) {
        const auto& type = begin(command, command.sendTerminalCapabilitySet);
        type.choose(context_, type.genericRequest);
        return true;
    }

    bool operator()(const h245_determination& m) {
        const auto& type = begin(request, request.masterSlaveDetermination);
        type.terminalType.put_int(context_, m.terminal_type);
        type.statusDeterminationNumber.put_int(context_, static_cast<int32_t>(m.number));
        return true;
    }
    bool operator()(const h245_determination_ack& ack) {
        begin(response, response.masterSlaveDeterminationAck)
            .decision.put_int(context_, ack.receiver_is_master
                                            ? MasterSlaveDeterminationAck::master
                                            : MasterSlaveDeterminationAck::slave);
        return true;
    }
    bool operator()(const h245_determination_reject&) {
        begin(response, response.masterSlaveDeterminationReject)
            .cause.put_int(context_, MasterSlaveDeterminationReject::identicalNumbers);
        return true;
    }

    bool operator()(const h245_open_channel& channel) {
        begin(request, request.openLogicalChannel);
        return put_channel(context_, channel);
    }
    bool operator()(const h245_open_ack& ack) {
        put_about(response, response.openLogicalChannelAck, ack.number);
        const auto& multiplex = response.openLogicalChannelAck.forwardMultiplexAckParameters;
        const auto& rtp = multiplex.choose(context_, multiplex.h2250LogicalChannelAckParameters);
        rtp.sessionID.put_int(context_, ack.session - 1);
        rtp.mediaChannel.put(context_, ack.media);
        rtp.mediaControlChannel.put(context_, ack.control);
        rtp.flowControlToZero.put(context_, false);
        return true;
    }
    bool operator()(const h245_open_reject& reject) {
        response.openLogicalChannelReject.cause.put_int(context_, reject.cause);
        return put_about(response, response.openLogicalChannelReject, reject.number);
    }
    bool operator()(const h245_close_channel& close) {
        request.closeLogicalChannel.source.put_int(context_, CloseLogicalChannel::lcse);
        request.closeLogicalChannel.reason.put_int(context_, CloseLogicalChannel::unknown);
        return put_about(request, request.closeLogicalChannel, close.number);
    }
    bool operator()(const h245_close_ack& ack) {
        return put_about(response, response.closeLogicalChannelAck, ack.number);
    }
    bool operator()(const h245_close_request& m) {
        return put_about(request, request.requestChannelClose, m.number);
    }
    bool operator()(const h245_close_request_ack& ack) {
        return put_about(response, response.requestChannelCloseAck, ack.number);
    }

    bool operator()(const h245_mode_request& m) {
        const auto& modes = request.requestMode.requestModes;
        bool known = false;
        modes.put(context_, 1);
        modes.get_all(context_, [&](auto& description) {
            description.put(context_, 1);
            description.get_all(context_, [&](auto& element) {
                element.put(context_);
                known = mode_encode(context_, element.type, m.coder);
            });
        });
        return known && put_numbered(request, request.requestMode, m.sequence);
    }
    bool operator()(const h245_mode_ack& ack) {
        response.requestModeAck.response.put_int(context_,
                                                 RequestModeAck::willTransmitMostPreferredMode);
        return put_numbered(response, response.requestModeAck, ack.sequence);
    }
    bool operator()(const h245_delay_request& m) {
        return put_numbered(request, request.roundTripDelayRequest, m.sequence);
    }
    bool operator()(const h245_delay_response& m) {
        return put_numbered(response, response.roundTripDelayResponse, m.sequence);
    }
    bool operator()(const h245_end_command&) {
        const auto& type = begin(command, command.endSessionCommand);
        type.choose(context_, type.disconnect);
        return true;
    }
    bool operator()(const h245_user_input& input) {
        const auto& type = begin(indication, indication.userInput);
        if (input.as_signal)
            type.choose(context_, type.signal).signalType.put(context_, input.digits);
        else
            type.choose(context_, type.alphanumeric).put(context_, input.digits);
        return true;
    }
    bool operator()(const h245_not_supported& m) {
        const auto& type = begin(indication, indication.functionNotSupported);
        type.cause.put_int(context_, FunctionNotSupported::unknownFunction);
        type.returnedFunction.put(context_, m.returned);
        return true;
    }

private:
    template <class Message>
    const Message& begin(const asn1_choice& group, const Message& message) {
        return control_message.choose(context_, group).choose(context_, message);
    }
    bool put_numbered(const asn1_choice& group, const numbered& message, uint8_t sequence) {
        begin(group, message).sequenceNumber.put_int(context_, sequence);
        return true;
    }
    bool put_about(const asn1_choice& group, const about_channel& message, uint16_t channel) {
        begin(group, message).forwardLogicalChannelNumber.put_int(context_, channel);
        return true;
    }
    void put_descriptor(const CapabilityDescriptor& type,
                        const std::vector<std::vector<uint16_t>>& sets) {
        type.put(context_);
        type.capabilityDescriptorNumber.put_int(context_, 1);
        type.simultaneousCapabilities.put_all(context_, sets, [&](auto& list, auto& set) {
            list.put_all(context_, set,
                         [&](auto& item, uint16_t number) { item.put_int(context_, number); });
        });
    }

    asn1_context& context_;
};

// Upper estimate of the encoded size.
int room_for(const h245_open_channel& channel) {
    size_t size = 128 + channel.h235_key.size();
    if (const auto* ice = std::get_if<h245_ice_data>(&channel.data))
        size += ice->description.size();
    if (const auto* item = std::get_if<h245_wrapped_item>(&channel.data))
        size += item->content.size();
    return static_cast<int>(size);
}

int room_for(const h245_message& message) {
    if (const auto* set = std::get_if<h245_capability_set>(&message))
        return 32 * static_cast<int>(set->table.size());
    const auto* channel = std::get_if<h245_open_channel>(&message);
    return channel ? room_for(*channel) : 0;
}

// ---- Reading

uint8_t sequence_of(const asn1_context& context, const numbered& message) {
    return static_cast<uint8_t>(message.sequenceNumber.get_int(context));
}

h245_capability_set get_capability_set(asn1_context& context) {
    const auto& type = request.terminalCapabilitySet;
    h245_capability_set set{static_cast<uint8_t>(type.sequenceNumber.get_int(context))};
    type.capabilityTable.get_all(context, [&](auto& item) {
        set.table.push_back(capability_decode(context, item.capability));
        set.table.back().number = item.capabilityTableEntryNumber.get_int(context);
    });
    type.capabilityDescriptors.get_all(context, [&](auto& descriptor) {
        descriptor.simultaneousCapabilities.get_all(context, [&](auto& list) {
            auto& numbers = set.alternatives.emplace_back();
            list.get_all(context, [&](auto& item) { numbers.push_back(item.get_int(context)); });
        });
    });
    return set;
}

h245_message get_request(asn1_context& context) {
    if (const auto& m = request.masterSlaveDetermination; m.is_present(context))
        return h245_determination{
            static_cast<uint8_t>(m.terminalType.get_int(context)),
            static_cast<uint32_t>(m.statusDeterminationNumber.get_int(context))};
    if (request.terminalCapabilitySet.is_present(context))
        return get_capability_set(context);
    if (request.openLogicalChannel.is_present(context))
        return get_channel(context);
    if (const auto& m = request.closeLogicalChannel; m.is_present(context))
        return h245_close_channel{channel_of(context, m)};
    if (const auto& m = request.requestChannelClose; m.is_present(context))
        return h245_close_request{channel_of(context, m)};
    if (const auto& m = request.requestMode; m.is_present(context)) // only the first mode is read
        return h245_mode_request{sequence_of(context, m),
                                 mode_decode(context, m.requestModes.item.item.type)};
    if (const auto& m = request.roundTripDelayRequest; m.is_present(context))
        return h245_delay_request{sequence_of(context, m)};
    return {};
}

h245_message get_response(const asn1_context& context) {
    if (const auto& m = response.masterSlaveDeterminationAck; m.is_present(context))
        return h245_determination_ack{m.decision.get_int(context) == m.master};
    if (response.masterSlaveDeterminationReject.is_present(context))
        return h245_determination_reject{};
    if (const auto& m = response.terminalCapabilitySetAck; m.is_present(context))
        return h245_capability_ack{sequence_of(context, m)};
    if (const auto& m = response.openLogicalChannelAck; m.is_present(context)) {
        const auto& rtp = m.forwardMultiplexAckParameters.h2250LogicalChannelAckParameters;
        return h245_open_ack{channel_of(context, m),
                             static_cast<uint8_t>(rtp.sessionID.get_int(context) + 1),
                             rtp.mediaChannel.get(context), rtp.mediaControlChannel.get(context)};
    }
    if (const auto& m = response.openLogicalChannelReject; m.is_present(context))
        return h245_open_reject{channel_of(context, m),
                                static_cast<uint8_t>(m.cause.get_int(context))};
    if (const auto& m = response.closeLogicalChannelAck; m.is_present(context))
        return h245_close_ack{channel_of(context, m)};
    if (const auto& m = response.requestChannelCloseAck; m.is_present(context))
        return h245_close_request_ack{channel_of(context, m)};
    if (const auto& m = response.requestModeAck; m.is_present(context))
        return h245_mode_ack{sequence_of(context, m)};
    if (const auto& m = response.roundTripDelayResponse; m.is_present(context))
        return h245_delay_response{sequence_of(context, m)};
    return {};
}

h245_message get_message(asn1_context& context) {
    if (request.is_present(context))
        return get_request(context);
    if (response.is_present(context))
        return get_response(context);
    if (command.sendTerminalCapabilitySet.genericRequest.is_present(context))
        return h245_capability_request{};
    if (command.endSessionCommand.is_present(context))
        return h245_end_command{};
    if (const auto& m = indication.userInput; m.signal.is_present(context))
        return h245_user_input{.digits = std::string(m.signal.signalType.get(context)),
                               .as_signal = true};
    if (const auto& m = indication.userInput; m.is_present(context))
        return h245_user_input{.digits = std::string(m.alphanumeric.get(context))};
    if (const auto& m = indication.functionNotSupported; m.is_present(context))
        return h245_not_supported{octets(m.returnedFunction.get(context))};
    return {};
}

} // namespace
} // namespace h245

packet h245_encode(const h245_message& message, bool trace) {
    auto context = asn1_context_per::for_message(h245::room_for(message), trace);
    if (!std::visit(h245::message_writer(context), message))
        return {};
    return context.encode(h245::control_message);
}

std::optional<h245_message> h245_decode(const packet& encoded, bool trace) {
    auto context = asn1_context_per::for_message(encoded.length(), trace);
    if (context.decode(h245::control_message, encoded) < 0)
        return {};
    return h245::get_message(context);
}

packet fast_start_encode(const h245_open_channel& element, bool trace) {
    auto context = asn1_context_per::for_message(h245::room_for(element), trace);
    if (!h245::put_channel(context, element))
        return {};
    return context.encode(h245::request.openLogicalChannel);
}

std::optional<h245_open_channel> fast_start_decode(const packet& encoded, bool trace) {
    auto context = asn1_context_per::for_message(encoded.length(), trace);
    if (context.decode(h245::request.openLogicalChannel, encoded) < 0)
        return {};
    return h245::get_channel(context);
}

} // namespace tarv_os
