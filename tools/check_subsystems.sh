#!/bin/sh
# Lists includes in common/ that break the rules for subsystems (CONTRIBUTING.md, "Subsystems").
cd "$(dirname "$0")/.." || exit 1

# Each row has a subsystem and the beginnings of the header paths that it may include. A path that
# ends in * means the files directly in that folder. Every subsystem may include itself, lib and
# os. If several rows match a file, all of them apply. Each folder in protocol/inet is a separate
# subsystem, and so are the files next to these folders.
subsystems='
media              voip/ protocol/inet/* protocol/tls/certificate_manager.h
pbx                voip/ protocol/ldap/ldap_api.h protocol/ldap/ldap_event.h protocol/soap/ protocol/kerberos/ protocol/inet/*
media/rtp          protocol/tls/dtls.h protocol/tls/srtp_session.h protocol/tls/rsa_event.h
protocol           voip/ media/ protocol/inet/* protocol/tls/certificate_manager.h
pbx                protocol/soap/ protocol/http/httpfile.h protocol/httpclient/httpclient.h
pbx                media/sdp/ media/media_module.h
feature_codes      voip/
relay              voip/ feature_codes/ protocol/inet/* protocol/http/httpfile.h media/rtpch.h
dect               voip/ protocol/inet/* protocol/ldap/ldap_api.h protocol/ldap/ldap_event.h
dect               feature_codes/ protocol/http/httpfile.h
protocol/dummysig  protocol/soap/
protocol/inet/ip4  protocol/inet/core/
protocol/inet/ip6  protocol/inet/core/
protocol/inet/tcp  protocol/inet/core/
protocol/inet/udp  protocol/inet/core/
protocol/remote_media protocol/soap/
protocol/sip       protocol/ntlm/
'

# Subsystems with layers: their folders, the lowest first; . means the files next to the folders.
# Each layer may include only those before it; folders joined by + may include each other. If a
# low class needs a function of a higher one, declare it in the low header and define it in the
# higher folder. Single headers may be listed in a lower layer than their folder.
layers='
lib            . asn1 crypto codec document
media          . sdp ice sctp t38 rtp fax t30 endpoint webfax
relay          config interface routing media+call+service admin .
pbx            record settings+admin/pbx_secrets.h phone forms appshare users+directory registrar legs routing watch trunk objects conference mobility admin soap client websocket module
dect/master    context interface radios+peers handsets trunks handover system_call call feature_codes form admin .
dect/radio     context interface broadcast+master_leg+registration/master_link.h air call handsets+registration+radio_parts.h .
protocol/h323  . h225 h245 h450 channel provider ras gatekeeper call module
protocol/http  . servlet post websocket webdav
protocol/sip   description message body transaction+transport provider subscription interface endpoint dialog negotiation+call session service module
protocol/tls   . dtls+dtls.h
'

# Permitted exceptions from the layers: a subsystem, a file in it, and the headers. Reverse an
# include rather than add an exception.
exceptions='
media          fax/ecm_sender.cpp              t30/t30_frame.h
relay          admin/relay_commands.cpp        relay.h
relay          config/interface_settings.h     routing/number_mapping.h
pbx            legs/pbx_connector_api.cpp      routing/call_flow.h
pbx            registrar/listening_signaling.cpp routing/call_router.h
pbx            registrar/pbx_registration.cpp  admin/admin_request.h
pbx            routing/call_attempt_reach.cpp  watch/user_completions.h
pbx            routing/incoming_call.cpp       watch/service_calls.h
pbx            users/pbx_user.cpp              legs/pbx_connector_api.h registrar/phone_provisioning.h registrar/registrar.h routing/automatic/wakeup_clock.h watch/user_completions.h
pbx            users/user_registrations.h      registrar/pbx_registration.h
dect/master    handsets/dectmaster_ep.cpp      call/master_call_table.h
dect/master    handsets/handset_locations.cpp  call/master_call_table.h
dect/master    handsets/master_endpoints.cpp   call/incoming_calls.h
dect/master    peers/dectmaster_mmreg.cpp      handsets/handset_locations.h
dect/master    radios/radio_gatekeeper.cpp     handsets/master_endpoints.h
dect/master    radios/radio_table.cpp          handsets/handset_locations.h
dect/master    trunks/status_monitor.cpp       call/master_call_table.h
dect/radio     handsets/air_relay.cpp          call_dispatch.h
dect/radio     registration/air_activation.cpp radio_reports.h
dect/radio     registration/dectradio_reg.cpp  call_dispatch.h from_master.h radio_reports.h
dect/radio     registration/master_discovery.cpp from_master.h
protocol/http  http.cpp                        webdav/webdav_share.h
protocol/http  http_resource.cpp               webdav/dav_path.h
'

grep -rn '^#include "' common | subsystems=$subsystems layers=$layers exceptions=$exceptions awk -F '[:"]' '
function begins(text, start) {
    if (sub(/\*$/, "", start))
        return index(text, start) == 1 && !index(substr(text, length(start) + 1), "/")
    return index(text, start) == 1
}

function own_subsystem(file,    part, depth) {
    depth = split(file, part, "/")
    if (part[2] != "protocol")
        return "common/" part[2] "/"
    if (part[3] != "inet")
        return "common/protocol/" part[3] "/"
    return "common/protocol/inet/" (depth > 4 ? part[4] "/" : "*")
}

function may_include(file, header,    r, n, i, word) {
    if (begins(header, own_subsystem(file)) || begins(header, "common/lib/") || begins(header, "common/os/"))
        return 1
    for (r in rows) {
        n = split(rows[r], word, " ")
        for (i = 2; i <= n; ++i)
            if (begins(file, "common/" word[1] "/") && begins(header, "common/" word[i]))
                return 1
    }
    return 0
}

function in_subsystem(subsystem, place) { # a folder, a header, or . for the subsystem itself
    return "common/" subsystem "/" (place == "." ? "" : place ~ /\.h$/ ? place : place "/")
}

# The layer of the path, or of the innermost folder that has one; 0 outside all layers.
function height_of(path) {
    if (path in height)
        return height[path]
    while (sub(/[^\/]*\/?$/, "", path) && path != "")
        if (path in height)
            return height[path]
    return 0
}

function climbs(file, header) {
    if (!begins(header, own_subsystem(file)) || !height_of(file) || height_of(header) <= height_of(file))
        return 0
    if (!((file, header) in excepted))
        return 1
    excepted[file, header] = "used"
    return 0
}

BEGIN {
    split(ENVIRON["subsystems"], rows, "\n")
    count = split(ENVIRON["layers"], layered, "\n")
    for (r = 1; r <= count; ++r)
        for (i = split(layered[r], word, " "); i > 1; --i)
            for (n = split(word[i], folder, "+"); n; --n)
                height[in_subsystem(word[1], folder[n])] = i
    count = split(ENVIRON["exceptions"], listed, "\n")
    for (r = 1; r <= count; ++r)
        for (i = split(listed[r], word, " "); i > 2; --i)
            excepted["common/" word[1] "/" word[2], "common/" word[1] "/" word[i]] = "unused"
}
!may_include($1, $4) || climbs($1, $4) { print $1 ":" $2 ": may not include " $4; wrong = 1 }
END {
    for (pair in excepted)
        if (excepted[pair] == "unused") {
            split(pair, path, SUBSEP)
            print "tools/check_subsystems.sh: no longer needed: " path[1] " -> " path[2]
            wrong = 1
        }
    exit wrong || !NR
}'
