// The way to libcrypto: RC4, single DES and prepared SHA states are only within reach of its older
// functions, which are complete but marked as deprecated. The mark is lifted here, before the first
// OpenSSL header; so no other file includes one.
#pragma once

#define OPENSSL_SUPPRESS_DEPRECATED

#include <openssl/crypto.h>
#include <openssl/des.h>
#include <openssl/evp.h>
#include <openssl/rc4.h>
#include <openssl/sha.h>
