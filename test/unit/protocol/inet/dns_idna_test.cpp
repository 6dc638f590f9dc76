#include "common/protocol/inet/dns_idna.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(dns_idna, encodes_each_label_separately) {
    const std::pair<std::string, std::string> cases[] = {
        {"", ""},
        {"Sip.Example.COM", "Sip.Example.COM"},
        {"SIP.BÜCHER.example.", "sip.xn--bcher-kva.example."},
        {"straße.ex\u00adample", "strasse.example"},
        {"ПРИМЕР.example", "xn--e1afmkfd.example"},
        {"ϲ.example", "xn--4xa.example"}, // a form of sigma, which folds to the usual one
        {"ü." + std::string(300, 'a') + ".example", "xn--tda." + std::string(256, 'a')},
    };
    for (const auto& [name, encoded] : cases)
        EXPECT_EQ(dns_idna_encode(name), encoded);
    EXPECT_EQ(dns_idna_encode("bücher.example", 15), "xn--bcher-kva.e");
}
