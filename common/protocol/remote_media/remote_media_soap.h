// The parameters and results of remote media calls in SOAP.
#pragma once

#include "common/lib/document/soap.h"
#include "common/voip/media/remote_media.h"

namespace tarv_os {

void write_soap_parameters(soap_writer& out, const remote_media_event_channel& e);
void write_soap_parameters(soap_writer& out, const remote_media_event_connect& e);
void write_soap_parameters(soap_writer& out, const remote_media_event_disconnect& e);
inline void write_soap_parameters(soap_writer&, const remote_media_event_delete&) {}

void read_soap_offers(soap_reader& answer, remote_media_event_channel_result& into);

} // namespace tarv_os
