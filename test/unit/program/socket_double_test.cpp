#include "common/lib/str.h"
#include "common/protocol/inet/socket.h"
#include "test/doubles/double.h"
#include "test/unit/event_check.h"
#include "test/unit/script_run.h"

using namespace tarv_os;

namespace {

// Plays the code under test: a telegraph office. Commands make it send a datagram to another
// office, connect to one, or accept connections.
class telegraph final : public tested_module {
public:
    using tested_module::tested_module;

    bool cmd(arguments words) override {
        const std::string_view what = words[0];
        if (what == "ask") {
            office_ = str::to_ip(words[1]).address;
            line_ = create(socket_type::datagram, socket_option::auto_recv);
            send(*line_, socket_event_bind{});
        } else if (what == "call") {
            line_ = create(socket_type::stream, socket_option::keepalive | socket_option::nat);
            send(*line_, socket_event_connect{.addr = str::to_ip(words[1]).address, .port = 1844});
        } else if (what == "listen") {
            socket* counter = create(socket_type::stream, 0);
            send(*counter, socket_event_bind{.port = 1844});
            send(*counter, socket_event_listen{});
        }
        return true;
    }

    void serial_event(serial* sender, event& e) override {
        dispatch<&telegraph::on_bound, &telegraph::on_connected, &telegraph::on_offered,
                 &telegraph::on_accepted, &telegraph::on_datagram, &telegraph::on_received,
                 &telegraph::on_shutdown>(*this, e, sender);
    }

private:
    static socket_provider& net() { return *modman::find_interface<socket_provider>("NET"); }
    socket* create(socket_type type, uint32_t options) {
        return net().create_socket(type, options, *this, 0, "TELEGRAPH", false);
    }
    void say(const std::string& what) { send(*line_, socket_event_send{.data = packet(what)}); }

    void on_bound(socket_event_bind_result& e, serial*) {
        const auto own = ask(net(), socket_event_get_local_addr{.remote_addr = office_});
        const auto from = own.if_unknown ? "nowhere" : lib_string("%a:%u", own.addr, e.local_port);
        send(*line_, socket_event_sendto{.addr = office_, .port = 1844, .data = packet(from)});
    }
    void on_connected(socket_event_connect_complete&, serial*) {
        say(lib_string("%#a:%u calls %#a:%u", line_->local_addr, line_->local_port,
                       line_->remote_addr, line_->remote_port));
        send(*line_, socket_event_recv{.count = 100, .options = socket_event_recv::partial});
    }
    void on_offered(socket_event_listen_result&, serial* sender) {
        line_ = create(socket_type::stream, 0);
        send(*sender, socket_event_accept{.socket = line_});
    }
    void on_accepted(socket_event_accept_complete&, serial*) {
        say(lib_string("hello %a:%u", line_->remote_addr, line_->remote_port));
    }
    void on_datagram(socket_event_recvfrom_result&, serial*) {
        send(*line_, socket_event_shutdown{});
    }
    void on_received(socket_event_recv_result& e, serial*) {
        if (e.data)
            say(str::to_upper(e.data.str()));
        if (e.result == socket_event_recv_result::closed)
            send(*line_, socket_event_shutdown{});
        else
            send(*line_, socket_event_recv{.count = 100, .options = socket_event_recv::partial});
    }
    void on_shutdown(socket_event_shutdown&, serial* sender) {
        send(net(), serial_event_close{.closing = sender});
    }
    socket* line_ = nullptr;
    ip_addr office_;
};
module_of<telegraph> telegraph_kind("test_telegraph");

// A socket provider that isn't scripted. Its sockets return everything that is sent to them.
class echo_provider final : public socket_provider, public module_entity {
public:
    explicit echo_provider(arguments start_line)
        : socket_provider("ECHO", *this), module_entity(start_line[0]) {}
    serial* get_serial() override { return this; }

    socket* create_socket(socket_type type, uint32_t options, serial& user, context_t context,
                          const char* name, bool) override {
        if (type != socket_type::stream)
            return nullptr;
        auto* made = new echo_socket(name);
        made->options = options;
        made->bind(user, context);
        return made;
    }
    void serial_event(serial* sender, event& e) override {
        if (const auto* close = e.as<serial_event_close>())
            delete close->closing;
        else
            send(*sender, socket_event_get_local_addr_result{.addr = ip_addr::v4(10, 0, 0, 1)});
    }

private:
    class echo_socket final : public socket {
        using socket::socket;
        void serial_event(serial*, event& e) override {
            if (const auto* accept = e.as<socket_event_accept>())
                accept->socket->send_bound(socket_event_accept_complete{});
            else if (auto* sent = e.as<socket_event_send>())
                send_bound(socket_event_recv_result{.data = std::move(sent->data)});
        }
    };
};
module_of<echo_provider> echo_provider_kind("test_echo_provider");

std::string asked_to(const std::string& command) {
    return R"(
        <exe obj="modman"><start cmdline="test_socket_provider NET"/></exe>
        <exe obj="modman"><start cmdline="test_telegraph OFFICE"/></exe>
        <exe obj="modman"><cmd cmdline="OFFICE )" +
           command + R"("/></exe>)";
}

} // namespace

TEST(socket_double, exchanges_datagrams) {
    const std::string bound = asked_to("ask 10.0.0.9") + R"(
        <chk obj="NET"><create_socket ret="udp" type="SOCKET_DATAGRAM" options="SOCKET_OPTION_AUTO_RECV"/></chk>
        <chk obj="udp"><ev><socket_bind/></ev></chk>
        <exe obj="udp"><ev><socket_bind_result local_port="50000"/></ev></exe>)";
    EXPECT_EQ("", error_of(bound + R"(
        <chk obj="NET"><ev><socket_get_local_addr remote_addr="10.0.0.9" addr="10.0.0.1"/></ev></chk>
        <chk obj="udp"><ev><socket_sendto><data type="text">10.0.0.1:50000</data></socket_sendto></ev></chk>

        <exe obj="udp"><ev>
          <socket_recvfrom_result src_addr="10.0.0.9" src_port="1844"><data type="text">heard</data></socket_recvfrom_result>
        </ev></exe>
        <chk obj="udp"><ev><socket_shutdown/></ev></chk>

        <exe obj="udp"><ev><socket_shutdown/></ev></exe>
        <chk obj="NET"><ev><serial_close serial="udp"/></ev></chk>)"));
    EXPECT_EQ("", error_of(bound + R"(
        <chk obj="NET"><ev><socket_get_local_addr if_unknown="yes"/></ev></chk>
        <chk obj="udp"><ev><socket_sendto><data type="text">nowhere</data></socket_sendto></ev></chk>)"));
}

TEST(socket_double, plays_the_called_side_of_a_connection) {
    EXPECT_EQ("", error_of(asked_to("call 10.0.0.9") + R"(
        <chk obj="NET"><create_socket ret="tcp" type="SOCKET_STREAM"/></chk>
        <chk obj="tcp"><ev><socket_connect port="1844" local_addr="10.0.0.1" local_port="50000"/></ev></chk>

        <exe obj="tcp"><ev><socket_connect_complete/></ev></exe>
        <chk obj="tcp"><ev>
          <socket_send><data type="text">10.0.0.1:50000 calls 10.0.0.9:1844</data></socket_send>
        </ev></chk>
        <chk obj="tcp"><ev><socket_recv options="SOCKET_RECV_PARTIAL"/></ev></chk>

        <exe obj="tcp"><ev><socket_recv_result><data type="text">stop</data></socket_recv_result></ev></exe>
        <chk obj="tcp"><ev><socket_send><data type="text">STOP</data></socket_send></ev></chk>
        <chk obj="tcp"><ev><socket_recv count="100"/></ev></chk>

        <exe obj="tcp"><ev><socket_recv_result result="SOCKET_RESULT_CLOSED"/></ev></exe>
        <chk obj="tcp"><ev><socket_shutdown/></ev></chk>
        <exe obj="tcp"><ev><socket_shutdown/></ev></exe>
        <chk obj="NET"><ev><serial_close/></ev></chk>)"));
}

TEST(socket_double, plays_the_calling_side_of_a_connection) {
    EXPECT_EQ("", error_of(asked_to("listen") + R"(
        <chk obj="NET"><create_socket ret="listener" type="SOCKET_STREAM"/></chk>
        <chk obj="listener"><ev><socket_bind/></ev></chk>
        <chk obj="listener"><ev><socket_listen/></ev></chk>

        <exe obj="listener"><ev><socket_listen_result remote_addr="10.0.0.9" remote_port="50000"/></ev></exe>
        <chk obj="NET"><create_socket ret="tcp" type="SOCKET_STREAM"/></chk>
        <chk obj="listener"><ev><socket_accept remote_addr="10.0.0.9" remote_port="50000"/></ev></chk>

        <exe obj="tcp"><ev><socket_accept_complete/></ev></exe>
        <chk obj="tcp"><ev><socket_send><data type="text">hello 10.0.0.9:50000</data></socket_send></ev></chk>)"));
}

TEST(socket_double, shows_how_to_correct_a_wrong_script) {
    const std::string called = asked_to("call 10.0.0.9");
    const std::string connected =
        called + "<chk obj='NET'><create_socket ret='s' type='SOCKET_STREAM'/></chk>"
                 "<chk obj='s'><ev><socket_connect/></ev></chk>"
                 "<exe obj='s'><ev><socket_connect_complete/></ev></exe>";
    const char* const asked =
        R"(<chk obj="NET"><create_socket type="1" options="240" name="TELEGRAPH"/></chk>)";
    expect_runs({
        {called, "chk failed", asked},
        {called, "chk failed",
         R"(came: <chk obj="NET"><create_socket type="1" options="0x240" ret="TELEGRAPH"/></chk>)"},
        {called + "<chk obj='NET'><create_socket ret='s'/></chk>", "chk failed",
         "difference: type"},
        {called + "<chk obj='NET'><create_socket type='1'/></chk>", "chk failed",
         "difference: ret"},
        {called + "<chk obj='NET'><create_socket ret='s' type='1'/></chk>"
                  "<chk obj='s'><ev><socket_connect addr='10.0.0.9' port='80'/></ev></chk>",
         "event compare failed", "difference: port"},
        {connected + "<chk obj='s'><ev><socket_send/></ev></chk>", "event compare failed",
         "difference: data"},
        {connected + "<chk obj='s'><ev><socket_send>"
                     "<data type='text'>:::0 calls 10.0.0.9:1843</data></socket_send></ev></chk>",
         "event compare failed", ":::0 calls 10.0.0."},
    });
}

TEST(socket_user, uses_the_sockets_of_a_real_provider) {
    const std::string steps = R"(
        <exe obj="modman"><start cmdline="test_echo_provider NET"/></exe>
        <exe obj="test_socket_user"><create_socket provider="NET" ret="a"/></exe>)";
    EXPECT_EQ("", error_of(steps + R"(
        <exe obj="test_socket_user"><ev dst="a"><socket_send><data type="text">ping</data></socket_send></ev></exe>
        <chk obj="a"><ev><socket_recv_result/></ev></chk>

        <exe obj="test_socket_user"><create_socket provider="NET" ret="b"/></exe>
        <exe obj="test_socket_user"><ev dst="a"><socket_accept socket="b"/></ev></exe>
        <chk obj="b"><ev><socket_accept_complete/></ev></chk>

        <exe obj="test_socket_user"><ev dst="NET"><socket_get_local_addr/></ev></exe>
        <chk obj="test_socket_user"><ev><socket_get_local_addr_result addr="10.0.0.1"/></ev></chk>

        <exe obj="test_socket_user"><serial_close provider="NET" serial="a"/></exe>
        <exe obj="test_socket_user"><create_socket provider="NET" ret="a"/></exe>)"));

    for (const char* wrong : {"provider='NET' serial='b'", "provider='N' serial='a'", "serial='a'"})
        EXPECT_EQ(
            "&lt;serial_close /&gt;",
            error_of(steps + "<exe obj='test_socket_user'><serial_close " + wrong + "/></exe>"));
    // An event is dropped if its "dst" names no socket.
    EXPECT_EQ("",
              error_of(steps + "<exe obj='test_socket_user'><ev dst='b'><socket_send/></ev></exe>"
                               "<exe obj='test_socket_user'>"
                               "<create_socket provider='NET' ret='udp' type='SOCKET_DATAGRAM'/>"
                               "<ev dst='udp'><socket_send/></ev></exe>"));
}

TEST(socket_event, only_fields_given_by_the_script_are_checked) {
    const ip_addr near = ip_addr::v4(10, 0, 0, 1);
    const ip_addr far = ip_addr::v4(10, 0, 0, 9);
    const event connect = socket_event_connect{.addr = far, .port = 80};
    const event send = socket_event_send{.data = packet("x")};
    const event sendto = socket_event_sendto{.addr = far, .port = 80, .data = packet("x")};
    const event sendfromto = socket_event_sendfromto{near, far, 1, 2, packet("x")};
    const event recv = socket_event_recv{.count = 100, .options = socket_event_recv::partial};
    const event get_local_addr = socket_event_get_local_addr{
        .remote_addr = far, .if_name = str::to_id8("ETH0"), .if_num = 3};
    const struct {
        const event& sent;
        const char *element, *difference;
    } cases[] = {
        {connect, "<socket_connect/>", ""},
        {connect, "<socket_connect addr='10.0.0.9' port='80' local_cert_name='x'/>", ""},
        {connect, "<socket_connect addr='0.0.0.0' port='0'/>", ""},
        {connect, "<socket_connect addr='10.0.0.8'/>", "addr"},
        {connect, "<socket_connect port='81'/>", "port"},
        {connect, "<socket_bind/>", "type"},
        {socket_event_connect_complete{}, "<socket_connect_complete remote_cert_name=''/>",
         "remote_cert_name"},
        {socket_event_bind{.port = 80}, "<socket_bind port='81'/>", ""},
        {socket_event_bind_result{near, 80}, "<socket_bind_result local_addr='::1'/>", ""},
        {socket_event_bind_result{near, 80}, "<socket_bind_result local_port='0'/>", "local_port"},
        {socket_event_listen_result{}, "<socket_listen_result remote_port='1' local_dst='true'/>",
         ""},
        {send, "<socket_send><data data='x'/></socket_send>", ""},
        {send, "<socket_send/>", "data"},
        {socket_event_send{}, "<socket_send/>", ""},
        {socket_event_send{packet::empty_packet()}, "<socket_send/>", "data"},
        {sendto, "<socket_sendto addr='10.0.0.8' port='81'/>", ""},
        {sendto, "<socket_sendto><data data='y'/></socket_sendto>", "data"},
        {sendfromto, "<socket_sendfromto src_addr='::' dst_addr='10.0.0.9' src_port='1'/>", ""},
        {sendfromto, "<socket_sendfromto src_addr='10.0.0.9'/>", "src_addr"},
        {sendfromto, "<socket_sendfromto src_port='0' dst_port='1'/>", "dst_port"},
        {recv, "<socket_recv count='0' options='0'/>", ""},
        {recv, "<socket_recv count='1' options='SOCKET_RECV_PARTIAL'/>", "count"},
        {recv, "<socket_recv options='2'/>", "options"},
        {socket_event_recv_result{packet("x")}, "<socket_recv_result result='2'/>", ""},
        {socket_event_recvfrom_result{near}, "<socket_recvfrom_result src_addr='::1'/>", ""},
        {socket_event_if_config{}, "<socket_if_config ifname='ETH1' action='DHCP_TIMEOUT'/>", ""},
        {get_local_addr, "<socket_get_local_addr if_name='' if_num='-1' if_unknown='true'/>", ""},
        {get_local_addr, "<socket_get_local_addr remote_addr='0.0.0.0'/>", "remote_addr"},
        {get_local_addr, "<socket_get_local_addr if_name='ETH1'/>", "if_name"},
        {get_local_addr, "<socket_get_local_addr if_num='0'/>", "if_num"},
        {get_local_addr, "<socket_get_local_addr addr_type='SOCKET_ADDR_GLOBAL'/>", "addr_type"},
        {socket_event_get_local_addr_result{near}, "<socket_get_local_addr_result mask='::1'/>",
         "mask"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(difference(c.sent, c.element), c.difference) << c.element;
}
