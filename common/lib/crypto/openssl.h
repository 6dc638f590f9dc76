// Access to libcrypto. RC4, single DES and reusable SHA states need its older functions, which are
// marked as deprecated. The warnings must be switched off before the first OpenSSL header, so no
// other file may include one.
#pragma once

#define OPENSSL_SUPPRESS_DEPRECATED

#include <openssl/crypto.h>
#include <openssl/des.h>
#include <openssl/evp.h>
#include <openssl/rc4.h>
#include <openssl/sha.h>
