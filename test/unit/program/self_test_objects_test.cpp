// Errors reported by test objects that run a single algorithm, such as "test_json".
#include "common/lib/str.h"
#include "test/unit/expect_has.h"
#include "test/unit/script_run.h"

using namespace tarv_os;

static const std::string json = "test_json", address = "test_str", ntlm = "test_ntlm",
                         kerberos = "test_kerberos_encryption";

TEST(self_test_objects, report_wrong_results) {
    const std::string same(500, 'x');
    struct {
        std::string object;
        std::string command;
        std::string error;
        std::string remark = {};
    } const cases[] = {
        {json, "<escape in='\"' out='\"'/>", "escape mismatch", "but came: \\&quot;"},
        {json, "<escape in='" + same + "a" + same + "' out='" + same + "b" + same + "'/>",
         "escape mismatch",
         "expected: ..." + same.substr(0, 60) + "b" + same.substr(0, 99) + "..."},
        {json, "<escape in='a'/>", "&lt;escape in=&quot;...&quot; out=&quot;...&quot; /&gt;"},
        {json, "<decode-check valid='true'><in type='text'>[1</in></decode-check>",
         "return value mismatch"},
        {json, "<escape><in>a</in><out>b</out></escape>",
         "&lt;escape in=&quot;...&quot; out=&quot;...&quot; /&gt;"},
        {json, "<decode-check/>", "no in data"},
        {json, "<decode-check><in>[1]</in></decode-check>", "no in data"}, // <in> has no type
        {json, "<decode-encode><in type='text'>[1]</in></decode-encode>", "no out data"},
        {json, "<decode-encode><in type='text'>[1</in><out type='text'/></decode-encode>",
         "decode error"},
        {json, "<decode-encode><in type='text'>[1]</in><out type='text'/></decode-encode>",
         "unexpected result", "but came: [1]"},
        {json, "<encode/>", "unknown command", "no command encode"},
        {address, "<to_ip in='10.0.0.1' ret='10.0.0.2'/>", "to_ip failed"},
        {address, "<to_ip in='10.0.0.1:5060' p=':506' ret='10.0.0.1'/>", "to_ip failed"},
        {address, "<to_ip in='5060' p='5060' ret='::'/>", ""},
        {address, "<to_ip in='5060' p='' ret='::'/>", "to_ip failed"},
        {ntlm, "<ntlmv2-response usr='' pwd='' target=''><response/></ntlmv2-response>",
         "Mismatch of NTLMv2 response", "but came: "},
        {ntlm, "<ntlmv2-response usr='' pwd='' target=''/>", ""},
        {kerberos, "<nfold n='8'><in data='012345'/><out type='hex'>be072631276b19</out></nfold>",
         "result mismatch", "but came: 55"},
        {kerberos, "<nfold n='8'><in data='012345'/></nfold>", "missing parameters"},
        {kerberos, "<string-to-key etype='AES'><string1/><out/></string-to-key>", "unknown cipher"},
        {kerberos,
         "<password-decrypt etype='DES'><string1/><in data='x'/><out data='x'/></password-decrypt>",
         "result mismatch"},
    };
    for (const auto& c : cases) {
        const script_run run("<exe obj='" + c.object + "'>" + c.command + "</exe>");
        EXPECT_EQ(run.error, c.error) << c.command;
        EXPECT_HAS(run.report, c.remark);
    }
}
