#include "common/protocol/inet/socket.h"

#include "test/doubles/test_serial.h"
#include "test/doubles/test_socket.h"
#include "test/script_form.h"

namespace tarv_os {

// A field that matches every value if the script gives the wildcard `any`.
template <class T>
static void with_wildcard(script_fields& f, const char* name, T& field, T any = {},
                          as how = as::plain) {
    const T sent = field;
    f(name, field, how | as::compared_apart);
    f.compare(name, field == any || field == sent);
}

static void with_wildcard(script_fields& f, const char* name, ip_addr& field) {
    const ip_addr sent = field;
    f(name, field, as::compared_apart);
    f.compare(name, ip_addr_is_any(field) || field == sent);
}

// ---- Connections

static const plain_forms<socket_event_bind_if, socket_event_bind_if_result, socket_event_listen,
                         socket_event_listen_cancel, socket_event_listen_cancel_complete,
                         socket_event_listen_assign, socket_event_accept_complete,
                         socket_event_shutdown, socket_event_tls_upgrade>
    connection_forms;

static const script_form socket_connect([](socket_event_connect& e, script_fields& f) {
    with_wildcard(f, "addr", e.addr);
    with_wildcard(f, "port", e.port);
    f("local_cert_name", e.local_cert_name, as::not_compared);
});

static const script_form socket_connect_complete([](socket_event_connect_complete& e,
                                                    script_fields& f) {
    f("remote_cert_name", e.remote_cert_name);
});

static const script_form socket_bind([](socket_event_bind& e, script_fields& f) {
    f("port", e.port, as::not_compared);
});

static const script_form socket_bind_result([](socket_event_bind_result& e, script_fields& f) {
    f("local_addr", e.local_addr, as::not_compared);
    f("local_port", e.local_port);
});

static const script_form socket_listen_result([](socket_event_listen_result& e, script_fields& f) {
    f("local_addr", e.local_addr, as::not_compared);
    f("local_port", e.local_port, as::not_compared);
    f("remote_addr", e.remote_addr, as::not_compared);
    f("remote_port", e.remote_port, as::not_compared);
    f("local_dst", e.local_dst, as::not_compared);
});

// Scripts can name the accepting socket in two ways: by its socket user, or by the scripted serial
// that uses it. If a script plays the socket, it gets both addresses of the connection here.
static const script_form socket_accept([](socket_event_accept& e, script_fields& f) {
    const auto named = [&](const char* attribute) -> test_object* {
        const char* name = f.element().attribute(attribute);
        return name ? find_test_object(name) : nullptr;
    };
    if (const auto* user = dynamic_cast<test_serial*>(named("socket-user")))
        e.socket = user->user();
    if (const auto* user = dynamic_cast<socket_user*>(named("socket")))
        e.socket = user->user();
    f("local_cert_name", e.local_cert_name, as::not_compared);
    if (!serial_is_alive(e.socket))
        return;
    if (auto* played = dynamic_cast<test_socket*>(e.socket)) {
        f("local_addr", played->local_addr, as::not_compared);
        f("local_port", played->local_port, as::not_compared);
        f("remote_addr", played->remote_addr, as::not_compared);
        f("remote_port", played->remote_port, as::not_compared);
    }
});

// ---- Data

static const plain_forms<socket_event_send_result, socket_event_recvfromto_result> data_forms;

static const script_form socket_send([](socket_event_send& e, script_fields& f) {
    f("data", e.data, as::always_compared);
});

static const script_form socket_sendto([](socket_event_sendto& e, script_fields& f) {
    f("data", e.data);
});

static const script_form socket_sendfromto([](socket_event_sendfromto& e, script_fields& f) {
    f("data", e.data);
    with_wildcard(f, "src_addr", e.src_addr);
    with_wildcard(f, "src_port", e.src_port);
    with_wildcard(f, "dst_addr", e.dst_addr);
    with_wildcard(f, "dst_port", e.dst_port);
});

static const script_form socket_recv([](socket_event_recv& e, script_fields& f) {
    with_wildcard(f, "count", e.count);
    with_wildcard(f, "options", e.options, 0u, as::flags);
});

static const script_form socket_recv_result([](socket_event_recv_result& e, script_fields& f) {
    f("data", e.data, as::not_compared);
    f("result", e.result, as::flags | as::not_compared);
});

static const script_form socket_recvfrom_result([](socket_event_recvfrom_result& e,
                                                   script_fields& f) {
    f("data", e.data, as::not_compared);
    f("src_addr", e.src_addr, as::not_compared);
    f("src_port", e.src_port, as::not_compared);
    f("dst_addr", e.dst_addr, as::not_compared);
    f("dst_port", e.dst_port, as::not_compared);
});

// ---- Interfaces and addresses

static const plain_forms<socket_event_addr_check_local, socket_event_addr_check_private,
                         socket_event_addr_check_local_host>
    address_forms;

static const script_form socket_if_config([](socket_event_if_config& e, script_fields& f) {
    f("ifname", e.ifname, as::not_compared);
    auto action = static_cast<uint32_t>(e.action);
    f("action", action, as::flags | as::not_compared);
    e.action = static_cast<int32_t>(action);
});

static const script_form socket_get_local_addr([](socket_event_get_local_addr& e,
                                                  script_fields& f) {
    f("remote_addr", e.remote_addr);
    with_wildcard(f, "if_name", e.if_name);
    with_wildcard(f, "if_num", e.if_num, -1);
    f("if_unknown", e.if_unknown, as::not_compared);
    f("addr_type", e.addr_type, as::flags);
});

static const script_form socket_get_local_addr_result([](socket_event_get_local_addr_result& e,
                                                         script_fields& f) {
    f("addr", e.addr);
    f("mask", e.mask);
    f("addr_type", e.addr_type, as::flags);
});

} // namespace tarv_os
