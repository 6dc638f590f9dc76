#include "common/protocol/tls/rsa_event.h"

#include "common/lib/format.h"

namespace tarv_os {

void rsa_event_encrypt::trace(trace_text& out) const {
    out.print("RSA_ENCRYPT context=%x", context);
}

void rsa_event_encrypt_result::trace(trace_text& out) const {
    out.print("RSA_ENCRYPT_RESULT context=%x", context);
}

void rsa_event_decrypt::trace(trace_text& out) const {
    out.print("RSA_DECRYPT context=%x", context);
}

void rsa_event_decrypt_result::trace(trace_text& out) const {
    out.print("RSA_DECRYPT_RESULT context=%x", context);
}

void rsa_event_sign::trace(trace_text& out) const {
    out.print("RSA_SIGN context=%x", context);
}

void rsa_event_sign_result::trace(trace_text& out) const {
    out.print("RSA_SIGN_RESULT context=%x", context);
}

void rsa_event_verify::trace(trace_text& out) const {
    out.print("RSA_VERIFY context=%x", context);
}

void rsa_event_verify_result::trace(trace_text& out) const {
    out.print("RSA_VERIFY_RESULT result=%s context=%x", result ? "true" : "false", context);
}

} // namespace tarv_os
