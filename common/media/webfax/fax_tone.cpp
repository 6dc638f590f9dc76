#include "common/media/webfax/fax_tone.h"

#include "common/lib/str.h"
#include "common/media/media_channel.h"

#include <cmath>
#include <numbers>

namespace tarv_os {

namespace {

constexpr int tone_amplitude = 7000; // the maximum is 32767

// ---- G.711 is computed. Four periods take 29 samples

uint8_t g711_of(int sample, bool a_law) {
    const unsigned size = a_law ? std::abs(sample) : std::abs(sample) + 0x84;
    const int segment = std::max(static_cast<int>(std::bit_width(size)) - 8, 0);
    const int step = size >> (a_law && !segment ? 4 : segment + 3) & 0x0f;
    return static_cast<uint8_t>(((sample < 0) << 7 | segment << 4 | step) ^ (a_law ? 0xd5 : 0xff));
}

template <size_t Samples>
std::array<uint8_t, Samples> g711_block(int amplitude, bool a_law) {
    std::array<uint8_t, Samples> block{};
    for (size_t i = 0; i < Samples; ++i)
        block[i] = g711_of(
            static_cast<int>(amplitude * std::sin(4 * 2 * std::numbers::pi * i / Samples)), a_law);
    return block;
}

const auto g711a_tone = g711_block<29>(tone_amplitude, true);
const auto g711u_tone = g711_block<29>(tone_amplitude, false);
const auto g711a_silence = g711_block<16>(0, true);
const auto g711u_silence = g711_block<16>(0, false);

// ---- Other codecs

// The tone followed by silence. ffmpeg has encoded it for G.722 and for G.723.1 at 6.3 kbit/s, and
// bcg729 for G.729.

template <size_t N>
constexpr std::array<uint8_t, N / 2> coded(const char (&digits)[N]) {
    std::array<uint8_t, N / 2> octets{};
    for (size_t i = 0; i < octets.size(); ++i)
        octets[i] = static_cast<uint8_t>(str::hex_value(digits[2 * i]) << 4 |
                                         str::hex_value(digits[2 * i + 1]));
    return octets;
}

constexpr auto g723_tone = coded(
    "a0b6962f5af43aaf7b36e5f7d2db84b9b1cec6ff3b4faacea8b6962f5a74c5a00ccaa05cb600d116dbea09c038bb"
    "0cd2a0b6262e5a8448878cdaa97db0013c6c0c1e4269b9e5d7e6a8b6962f5af4baaf7bfee66fba0ca1894ca3231d"
    "5620eb21a0b6962f5af4c9a0fcc9571c5c0d8487f5ec033b185c2558a8b6262e5a74da8794c8a97da843b105f481"
    "2573e316ed95a0b6962f5af4baae63fee7e736d0300de43d4d9933401536a8b6962f5a044a5804caa0ac780f98e7"
    "3b5e3c15391209d2a0b6262e5a64c8868cdaa98d02c0b8470fc66cd1a7ea5973a8b6962f5af4c9aef3bae6370880"
    "f9b54f7f1c7ba0d23638a0b6962f5af4c9580cca58840c400dd41b766cb672ad9b2ba8b6262e5a74da8784c8a90d"
    "2e822f6554e28b60b2c3b9d2a0b6962f5a043bb0837ee67fe04cc81581d674ecc52e6449a8b6962f5ae4c9a0fcc9"
    "a01c5e4de0c5ecec052dc94e27b9a0b6262e5a54c8878cda89ccae0fd2c91e7427c9f880d48aa8b6962f5af4baaf"
    "ebbae6276499704a3e2fa7300faaa3d2");

constexpr auto g723_silence = coded(
    "f43abe060a0480000000007046d236af909aec90cae24053a83a8a060a04000000000010463f9443170be5f0b7aa"
    "4a35f43abe060a0400000000008046ffbe43170be5d0c5aa4a55f03abe060a040000000000f00e3f944317bb9321"
    "a4aa0a00b43a8a060a0400000000007044bff9013f6aec20a4028052f03abe060a04000000000030f2380d3e3f3a"
    "f6d0c5020000");

constexpr auto g729_tone = coded(
    "67dad7ed85de7108aa7b75b397ea38e2715f118775dbc743324e3163450b63c3c74d81bb71131bfb75b7fe82fdd9"
    "51a53a7767dad7eafd5771b31ffb75b397e627f27150421375dbc74c7d617163b53963c3c75301bb7152ae1f75b7"
    "fe953d1f714c3e7367dad7ec4db9f05d027b75b397f663b27152404375dbc74c626e7108adf163c3c74a4a7b7103"
    "1bcf75b7fe94e97f7190bd7967dad7eb051ef1b31fcf75b397fb8888f1d2444375dbc740d83671a3597363c3c752"
    "2f9af118530a75b7fe920e8f714d2ecb67dad7f8d1f9f109dbfb75b397f9cc1271038c4375dbc742cd21f106c649"
    "63c3c75340db7162aa7b75b7fe8d14af71a47b7367dad7e30299f1b847fb75b397e19292715b414175dbc75663fe"
    "7108853763c3c743173b7162aa7b75b7fe8c659f71ad0acb67dad7f66009f109eb4f75b397e383ba312250c175db"
    "c742f311f16c873763c3c747a19b7162aa7b75b7fe970a3951ad0af967dad7f66119f1b886fb75b397f3921271d0"
    "874175dbc742e22e716c873763c3c74b848b7162aa7b75b7fe96f84f71958ff967dad7ed078ef163b28a75b397f6"
    "d8a27100871175dbc74d9011f109dc4963c3c74364cb715684cf75b7fe98648f713d3a4b67dad7f86599f108aa4f"
    "75b397eb38ea310c9f4375dbc7573bfe3103043763c3c7418a3b71531ffb75b7fe8c4597519c3e4f");

constexpr auto g729_silence = coded(
    "782340a000fac20007d678fe80a000fac20007d6782b40a000fac20007d6781680a000fac20007d678fb40a000fa"
    "c20007d6782680a000fac20007d678fb40a000fac20007d6782e80a000fac20007d6781340a000fac20007d678fe"
    "80a000fac20007d6782340a000fac20007d678fe80a000fac20007d6782b40a000fac20007d6781680a000fac200"
    "07d678fb40a000fac20007d6782680a000fac20007d678fb40a000fac20007d6782e80a000fac20007d6781340a0"
    "00fac20007d678fe80a000fac20007d6");

constexpr auto g722_tone = coded(
    "fa9425892191a0a0609bc5cdd7f3ec6ffbd4d1d7f8aeef78d7d296bdf1eff65bd4d5deb3aff45fd6d4dab6b0f17c"
    "d6d4d8fab1eff9d95496fcf2f0b5dcd4d4def2ef75ff9795dab7f0f1fb57d598fbf2b0f5dad4d5fdf271f49e95d4"
    "dbb3f173fed797daf9f171b9d8d39afdf372769cd4d5bff3f172fed6d69db6f070f9d795d8fbf270f4da9495fdf3"
    "72f4bf55d49cf4ee74b958d39efbf0f0f759d497f7f6f0f15ed595bcf572f2bd57d6dbb7f56fff9bd758feb370f3"
    "d896db7ff8ad73ddd69addfbef71f8d996debbf06df6dbda99fdb26ef3dddbdddcf4eaf2bbdcdebff7ea6cf39dbc"
    "fbfbeb6dedfdfebdb8edeeeffcfcdddeb16eb0769ddbdfb86ef4719cd6defdf1f374f993dddcb5ef79f392be59f5"
    "ae78f057dd96f5f277f5de99d5f9f174f39cd9d7fab86ff8b5d657fcbaf174f497d6dbf7f971f499d39efffa7273"
    "d893bddbf7f66edad69ddaf8b372ffd6ddd7b7f86cb9559bdbfcfa6fb85bd79adefdec76975ad79ddaed75d7de93"
    "dfd7ef7cde9b5494d8b076d9fe539c51b1f357f5d29e53f3fade78d698d1f4f4defbd7dcceb4f6dcfadada90dcf2"
    "bd7b99dcd098f2f978de9cd0d7f1b97adfbd5091f3fbf97b9d55d1b7f8f4f95fd7937bbef4f45ed4917fbff5f47c"
    "d5d0d9fab973dedecf9cdaf5f35b788eda99fbf3db764e9a97f8f6dbf54fda92fdb95bf9cfd8cebedddc5ed295ce"
    "df9e5fffd3dacf9fdefcf9d6dccfff9cfbf6dddccfbadaf5f4799c8ff89af8b178fd50d9befcaf7bfad5d6fefeaf"
    "f8f2d4d4ddf9b1f5f2d8d4dab9f3f7f1ffd5d7b8f3f8ed7c9a94dcb2f5b075d954d9b3f9af7affd557b2fcebdef3"
    "d4d6f4b8edfbf7dbd89ef4edb778bdd5dbf5b0f1f87cd798dfad72f979d8959e70edf978df97daf4ecb4795dd598"
    "fdecf27bdd99d6fff0ecf7dbfb91fef4ebfa7dbad29fb56db35ef6d2ddbcedf07bffd79edbad70f5fc599adaf0ee"
    "f7fc7ad498b36fb37af9dad8b8eaf471fcde99dfe9f46f5dfa999bebfaebdb71d9d9adf6adfcf4ded7effcabdef3"
    "dcd7afdeeafdf3dddaf3beedf378b697f2bfefb377f8dcfff8aef3f5f6dadff9b3f3f4f2d6dcddb2f5b2769adadc"
    "b9f2f4f05bd896f7bb73b35bdfd55fb1f5f0fdd9d4d9f4f2b67797ddd2f5b4f3fa5cd892f6ba6ffbfb9954dfb06f"
    "fcf0dbd59af46efeb25dd597f472fbb35fdbd49eed77f6f9dd93fbf770f07799d6bff9f1f0715995dfb9f4eef35b"
    "7e93f39febf6ff7c56b9faecaeff7fd7bbddeeedf75cd8dfbcf1acf15fdd98ddf1edf17bd99bfebc6bb6f357fe97"
    "77b2f2f25adfd8dfedb272defd9858aff26fdef9dad9b3f1edf97ddbddbaefaff578dd99fbafeff3f879d7f9b1ed"
    "b075fe54deb2f3f3f578d5d7b1f6b174f6d4d4f8b1b47379dcd2bcf2f8ee7dfcd29af4b7f379fad197f6f9affd72"
    "d2d89ff3f5f4f1d35dd6b2baf4b0d659d5f6f8f2b55dd8d2f39defb876d5d3f19a70b35ffbcef398f5eede79d1fa"
    "9cf8ecb65bdbdf9dfcecb15adbde59beeff3de5e99d779b2f2fadcd6dadef1effd7899d49ab0edfa7adbd9d4b7ee"
    "b6f87ed4d5b6f2b2f77ed79bff72f0afdb7cd69ef273ef9ff954d8b4eef2fa7bd6dbb7f4abde71d6dafbf7abfef1"
    "dd57f8b5ecb3f9f9d5ddf5aff4b07bd3bb5ceeb3f5f351fbdaeeb5f2f5599cd9f0f1b3f97cda97f3f8edf8fb54d6"
    "b4f7b3b5f55758ddb3f4effedcd55cb7f6adf7d9d959b974acf2d9dc56b877f2eddf9f57fcb7f5eadddfd959f7b9"
    "e9b9da5bdc9ef469b7d95fdfdab6ebf67dde9cd6f4eab8f358dfdbbbeef3b35cdfdddeabf5ebd976dbbab0eded7b"
    "fcfcfdb5eceb9f74deddbaefecf4fa5cdcfdaeeeb4f4ffd7faf3f0eefc78949bf0b4eebf79d7d8fdf0edfcf695d8"
    "dbaef4f4f4d7d9d6b0f4f6b7579ed2b4f5f6f51adc8ff1fdf3f8f959cfb0dff2b875da4ff397eefdb47fce749bf3"
    "fcf17dd0debdf6faf1f8d556bbfab6f1b4d851fbfdf4f0b2d7d7fedaf2f4ee56999edab4f2f2ded8d858b9efb7fa"
    "db9b589ceef2fa5cd7df98f2eef7dddb5e97f1aef6fbd8dbdbf6b1effffed6dcbef0a9fcf9d8d8dfaeeef6f8fcd7"
    "ffb3edeffe7997bdf7b2eabf78d958b8efefb873d5dcdfedaffd6ed79edbf0f0f7f55fda97f1b7b5715ed99477b6"
    "f3f37fddd5faf4aef37b9f59dcf7f0abdd79dad9b8efeffb7759dab9b1ebfef0fe5374b6aef6f5f9d17df6b2f4b1"
    "7ed19df9f3f7b1774ff7d5b1f3fbf2d1fe57b2f8b3f9d9dad6f479f2b8dfd89178b4f2fabc5ecff7dfedf7defcd0"
    "d9b9f1f29e7a91d7b8f5f1fb7e54d2b9f7b3f7f9da52dff2b6f2b85f9158f7b671b55ed3dbfafaeff77fd4d5fcb5"
    "f0b0f855d3fa9ef0b0f555d2fcdeb6f3f3d6d6dbffbbf2efd7ded4ddb7f5ab55bbd55db9f3eefededbdafdb2edf6"
    "dafed4deb0ecb259bad6ddb6eeefda76d59bf5b16e9e76d7dcdeeeefbe759bdf5baeeffa73d9dfdeb36fb7f0fc5b"
    "dfb371aff6f65bfefaedadf2f87cddfef0aaf4b47dd8dcf6acefbe7ad9daf9eff0f2dedfd9dcb0ecb35bb8d7dcf9"
    "acedd97cd997f8b16edd7fd894deaff1f65efed3fdb3f2f17d9fd4d7efbbeffd7dd7d7b3fdacf55bdcd0f7bbf0af"
    "57f7cff2ddb3f0ff5fd5beffb372f8ff927eddb1ef7bfbd5dbbbfaec6f5bfc97bffbf1ea5afdd79ffcf3eefcfcd5"
    "d7b9f6eeb77e98d4fef6adf1fa58d49df6b16ffaddd5dab6f7eef57fd496f6b8ecb17dd954bdf5efb472d658dab5"
    "f0f2f55cd59af9f1f0f17ed599fdb1f1f075d495fbba70eefa5ad6bffeb3eff75ad8d9bdf1eef47dd8d6bcf2b1ee"
    "5e7d95dab0f0eedff856d7b4f2f1b8fa54d4fcadf3fab55ad6ddf0ecf7fade97ddfbadf1f75ada9bbbf4ecf158d8"
    "d8bdf4edb07f9857f8baeff1f45ad5fefdadf2b47ed0dffaf2b0ee5d9858bfeff8e87d9958ddaffeeaf85ed8d8af"
    "dee9b55ddb5cb6fbebf6b85eda76b9e9f1f8fcd8fcb5ecedf8fbd4dfb4f2eff8f4d6daf9b3f0f07793bfd9b3f5b0"
    "7151de9a75b8f0f055d8d6b35bad74dcd5d7f3d6ecf4fd9656f696effbb85cd0bb5af0f39f77cff655b4eedcf857"
    "fdd6b6f0b47cd7dfd7b8f4f1bc58d5d8ddf4eebf5c96dadaf6effb7fd896dbb5f0b17cdbd7d8dfeeb5f7d7dcd2fd"
    "b3f5f2d8dbd7deb5f2b25e9dd4d7b072b577da5ad5b7b4ee7adf5dd2b6f7eef6fb5cd5fab3eef1f3dadffcb2eff2"
    "eddfdffbb9eab2edf8fedef3b0eab46f98fe77b6ecb071db7fdfb4f0f1f259dddcbff1f0af55fcdddbf1f2b07fd8"
    "9bdef8b0efde7ed5dab9f4acf95d9659def3b1f2ddd958d8f3b2efdcdedad8baeff0f65899dbbaf5edb258d85afa"
    "bbededde9b5ddeb6f0e9fe57f9d8bdefedb557b7d4dfececf658f6d899af6fb57afc7fd6aef0eefffa7ed5b2f1ad"
    "f8fade5774b3f1b3fffdd57ff1f0afdcfa965df7b26efdfad3fcdfaff4f17fd498dfeeb8ee7fda97fef7f6adf95a"
    "945ab4f6f2f45f9453b2fff2f47ad2d6b8f8f3f675d6d49cf6f3b6f21893fcfcf2f8ecdbd25edfb1faefdbdad6df"
    "b3ffebd8dfd9d7b0faaedffbd3dcbdf4ecfaded8d6fcb5eff8789a94dab1f0b37ede57d9fab0eeffdfdad5dfadf0"
    "f5ddddd4d8aef2b35fb8d7d8b3f0ecfc7dd9d7b2b66db65f7e91f4f1f0efd977d3f6b6f2eefebc59dfb2f56cb3d7"
    "7ad6b3fdecee54dfbdfdfcacec5bdafddebdefefdddcdafcdeb0eadedfdbfe96f0a9fddddbfad3b2edf3d8def9d5"
    "bbedecfe56b697fbb4eabc5bba57bc74eabc7c7fd7befaeaf4fb5bdcd8bc6ab475dadbdddbebf7f4fbd5deddaef2"
    "f3fadcd9dfadf1effb7f9bbef6afefb67cdd9af5eff0ed7fdddab7f4ebb775fe95faf6edb075fed3f9bdf0f0f25b"
    "d69ddef3b5eedbdad9daf2b6f0f8d6d8d6b2f9f1b55894d6f3bef3f3dadad4fab7f5eedddad7fabbf5acf6d3dbfd"
    "fdb8ecf1d2d8ddbffbb0ebd0dabbdab8f16bd3bbda7e9ef1ea56ff9bfddbf4eadbdfdbbf56b6ecb656dddfdabced"
    "f1d9d7fbd49deff4f7d1feda9d74aff9d898dadff5eff97b94d7fa9facf2ff58d3b7d8f3f0f3d5d5fcbff8eeb25a"
    "98d87bbaeef0f9d6dafcf6b3f0f1d7d9dcb8eef3b47b94dcfbae6ff6f5ddd9fbafeff273dbbcfeb4eaf5ef57f89d"
    "fdabf8ab54fd7cbef2f2ed5edcdcbef3f3effdfed7faf9b0ecb75897fadef3b0ef57dbbed9f3f4ac7ed19f7ebc72"
    "b175539b5efdf4b173d25bdcdab2f5efd37dd9d8b6f2f05dd79f59bcf0ef5bded7dd9bf0ecfe577ed49ab3f1b255"
    "5fddd4f6b0edd859ded9ffb3efbe57fd56bff5ebdfffdad89bf1edf7dcdedbdab6eeb2fcded9d7b4f1effeffdad6"
    "fab3eef5fb5897b7faabf7b55dd5fbfbecedb87d95dff6b4eafc75d4d8fab4e9ba77d8d8ffb6ebf9f0dcd3f5ddac"
    "f1f8f9d0ffbef1aef9f7d2ffdcb5ebdfefd0dcddb8ecf8f254999dffb0f2b758d77ddab1f1f29a5adcd7af7aeede"
    "daddd4b4f172fcdc98d5baf1eeff7ddc92f8b3f0f15efcd4d8b0edb4f95ed894f7eff4b358dc56b8eef5af59fc59"
    "9ceff4ead9fa9b7fb46eeffffa9adff570abdf72d59ff7f8e7d9f07ed6b6baeafe75b8d85ef4abfef37d9fdb77f0"
    "b0f35c9fdd7ef3f0eddfbfd85ef0af74f3d99dda72b3f373dd9ed9f6f1ef74f6d99cbdeef0ef7dfa98deeef3effa"
    "f8dcd7aef6eeb77dbfd4f5f2aef6fa7ed4fcb0eef6f9ffd3fdbcedf4b75995dafff3b5f1db57d89af0b3f7fe56dc"
    "d3aef9af5b7a9656f3bcead8fbd7dafbfce9df7897da9eb96cf57e97ddd7b5f374f3d15f989f6ef8ee53fbd49cf1"
    "f3f4de5e5897aef7f3def9d7d9b5f06fdbf5d699fceff3bdf6d856fab2af7bf6dfd89bedb071f9fdd9d8f4adf177"
    "dedf99ffedaff77edfde9cf1eaf4f6dafed9b3edefbb5fbbd5f4eceeb87bdbdebfefeff6f7d9defeb3edf0f4dbdc"
    "dab2f1f0f1599a9cfab0eeb57dd9dab9f3f0ecfc5cd5fbb4aef1f55dd49ef3f6eeb57d965af4f3b2f1799854f8af"
    "78ebdcfb549dad77effb7bd5ddb3f7eef57a96dcf9f2f0af5ddd59bef4eeb17adad9dcfaeeb2f65bdb9bfbf5edb3"
    "56fed3b5fbf1eddaffd2f8b7f9eadafad1dff4b8edfc7c939ddeb3f3f876d19bffb771f47290d7f8fbb86ef65694"
    "def7dfebfc7dd39dfdbbeef6bb51dddeb7f271f493df59f9b2f46ed09afedaeffbed59d7bbd5affaee1ed9bfd6ef"
    "fceb5bfb9a59b2fbec77daffd6b4f4f0705edd96b8f4f1f07bd8d4bdf5f3b377dc53f9bdf2f1b25dd2fbdaaff8ec"
    "bb50df7cb2faeef554d7fab8b470f0d851fdb9f7f7b07acedf79b7f7f2f5d3da7eb7f5b0f2d2d9dcf9f4f1b25496"
    "dffbbfeff4fed0d9f9bbf2f1f7d0d6f8baf6b2f2d4d2fabff6f4edd7d5daf9b7faecfe5199bdf39feadfdbd7deb2"
    "ddebdefed2ddb7dfa9fcfcd5d6f5beeeb77d9ad57ebaeef4f557d8d8bbf0b0f459d498fff1f1b31adad99bf0f0f0"
    "5ed8569cfbf1efdddd54d8bbf5eb9bf6525d9ef3affff5d65b5fb3f1b3fbd9d95bf2f5aef8de9957f2f9edf4fed6"
    "9978b4eeb47596da7cf5eef5f1d894ff78adf5f0df55dcbfedb273dfdf5adeadf0ae5dfc5cd7acf0edff7fdfd8b7"
    "b0e9fb5efbd6f5b3ecae5af756b7f7efefdef5d8dff0aff3faf6dadeb5edefbc709dd8faaeeefa73dede9fedeeb9"
    "f07ad6bd73b1f2f678d89875af76b279dcd5f9eef6b278fcd459adf4f1f9ffd5d6b0f5f3fb7cda92f6b7f1f4");

constexpr auto g722_silence = coded(
    "fbfbf8f8def3fbf8f8f8def8f5f5f8fadef3dcf8f5f6fbfbf8def8f8f5f5f8fad9f5fadeeff6fbdaf4f6daf3f7f5"
    "dfdff7ddf5f9f7fbddf9dff3dff5f7dff9ddf9fbf7f5f9dffbfbfbf9f4f9dff9f9fbfbf4f6dff9fbfbfbf6f6dff8"
    "fbfbfbf6f8fbdcf8f8f8f8f5f8def5f5fadef3fbfaf8f8def8f5f5f8fadef8faf8f3fafadcfadef1f3fbfbdcfad9"
    "f5f2f8f4fbdcdcfbf8f6f6f4fbd8fbfbf8f6f8f4dcdff6fbf8f6f6fbdcfbdff5f6f8f4fbdffbfaf8f8f5f5def8f5"
    "fadcf3f6daf4f8f8dcf8f2dcf6fbf8fbdaf0f9fbfbf8f6d8f6f9f6dff4f6daf4f9f9fbfbf6dff4fbdff3fbf9fbdd"
    "f9fbf6f6fbdff9fbfbf6f8f6daf4fbfbf9f6fbdcf8f8f8f8f6fbdff4fbdff2f8f6dcf8f8dff4f8f4fbdff4dcf8f6"
    "f6f8fbdcfbfaf5f3dff6dcf8fbfbf6fbf8fadcf8f8f5f5f8fad9f8fafaf5f3dff8def5f8f8f3fbdff8f8fadeeff6"
    "dff8fbdff8f4f2fbfbdffbdff4f4f6f8dff8dff6f6f2f9dffbdcf8f8f2f9f9fbdcfbdff0f6f6f9dff9dcfbf8f2f9"
    "f8fbdcfbfbf8f6f8f6dff8fbfaf8f5f5dffaf8f5def5f1fbdcf6f6dcfbf8f4dff8f6f8f8fbfafafaf8f8fadef1f8"
    "fadef3f8def5f5f8dcf8f3fbfbfafadcf8f5f5f8fadef3dcf8f5f5f6daf2ddf9f8f6f6dff4fbddf8f6f6f9f9dffb"
    "fbf6f4f6dffbdff6f6f4f4dffbddfbf8f4f4f9fbdcfbdff4f4f6f8fbdcdff6f6f6f8f8dfdff6f6f6fbfbdff8fbfb"
    "f8f5f6daf2f9fbdaf4f3ddf9f9f9ddfbf4f6dff6f6dff9fbfbfbfbf6fbdff4f8dff4f6f6dff8f8dcf8f8f4f6dff4"
    "dffbfbf8f6fbf8fbdcf8f8f5f5fadcf8f5f8fafaf8f8def3f8f8fadcf3def3f6f8f6daf4fbfbf6f6f6dddff8fbdf"
    "f0f4f9dffbfbdff2f9f6dff9dffbf6f6f4fbdddffbfbf6f6f8fbdaf4fbdff2f9f9dcfbfbdff0f9f8fbdcf8dff4f6"
    "f8f8dff8def5f6f6f6fbdffbdcf8f8f5f6fbfbdef3fbfbfbfbfadef1f8fbdef3f8fbfbf8f8def5f5fbf8f5f8def3"
    "f8fbfbfafadef1f8def3f8f8dff8f5f8f8f8fafafafafafafafafafafafafafafafafafafafafafafafafafafafa"
    "fafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafafa"
    "fafafafafafafafafafafafafafafafafafa");

} // namespace

fax_tone::fax_tone(uint8_t type) {
    static const struct {
        uint8_t type;
        byte_view tone, silence;
        size_t tone_length, silence_length; // octets in half a second, and in three
    } coders[] = {
        {media_type::g711a, g711a_tone, g711a_silence, 4000, 24000},
        {media_type::g711u, g711u_tone, g711u_silence, 4000, 24000},
        {media_type::g722, g722_tone, g722_silence, 4000, 24000},
        {media_type::g723, g723_tone, g723_silence, 384, 2400},
        {media_type::g729, g729_tone, g729_silence, 500, 3000},
    };
    for (const auto& coder : coders)
        if (coder.type == type)
            phases_ = {{{coder.tone, coder.tone_length}, {coder.silence, coder.silence_length}}};
}

size_t fax_tone::fill(std::span<uint8_t> frame) {
    if (!phases_[0].length)
        return 0;
    for (uint8_t& octet : frame) {
        const phase& now = phases_[silent_];
        octet = now.block[position_ % now.block.size()];
        if (++position_ == now.length) {
            position_ = 0;
            silent_ = !silent_;
        }
    }
    return frame.size();
}

} // namespace tarv_os
