/*
 * Checks the crypto functions against published digests, ciphertexts made with openssl, and inputs
 * that must be refused. Fixed vectors are run in both directions, so a change that still
 * round-trips but alters the stored form is caught. Random values have no expected result; their
 * length, alphabet and uniqueness are checked instead.
 */
#include "base/crypto/crypto.h"

#include <gtest/gtest.h>

#include <set>

#include "base/error.h"

namespace {

// Sixteen bytes, the shortest key AES takes; 8 or 16 more bytes appended give the 24- and 32-byte
// cases.
const std::string kKey = "0123456789abcdef";

TEST(Crypto, DigestsMatchPublishedVectors) {
    EXPECT_EQ(base::MD5("abc"), "900150983cd24fb0d6963f7d28e17f72");
    EXPECT_EQ(base::Sha1("abc"), "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(base::Sha256("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(base::HmacSha256Hex("what do ya want for nothing?", "Jefe"),
              "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
    EXPECT_EQ(base::HmacSha256Hex({}, {}), "b613679a0814d9ec772f95d778c35fc5ff1697c493715653c6c712144292c5ad");
}

// Made with "openssl enc -aes-*-cbc", key and vector as stored secrets have them.
TEST(Crypto, ReadsAndWritesTheStoredForm) {
    // A plain text of 16 bytes fills its block, so the padding adds a whole one: 32 bytes, or 44
    // Base64 characters. Even the empty text yields one block.
    const struct {
        std::string key, plain, cipher;
    } cases[] = {
        {kKey, "", "7Uf+4FRcP6fdBw1EuG6Y2Q=="},
        {kKey, "sixteen letters!", "08twMaRjIAYpRQ9JT0lnxk+D5PLz9z4ubBWeLb0SI6o="},
        {kKey + "01234567", "geheim \xc3\xa4", "9YNFGtALfolRx5hMeks0fw=="},
        {kKey + kKey, "geheim \xc3\xa4", "ORBIh3x6uyFhUs4GxaTrfQ=="},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(base::AesEncrypt(one.key, one.plain), one.cipher);
        EXPECT_EQ(base::AesDecrypt(one.key, one.cipher), one.plain);
    }
}

TEST(Crypto, RefusesWhatCannotBeASecret) {
    const struct {
        std::string why, key, cipher;
    } cases[] = {
        {"nothing", kKey, ""},
        {"no Base64", kKey, "***="},
        {"no whole block", kKey, base::Base64("short")},
        {"padding byte 0", kKey, "+yaq4OltmjG+oT2RzHWM+g=="},
        {"padding byte 17", kKey, "89xtbMoqeXNGokITPgIrH9653ntE17m7+CUUPZheo90="},
        {"uneven padding", kKey, "hWYelSV4D8FZt9sZaXfeQA=="},
        {"wrong key length", "short", base::AesEncrypt(kKey, "text")},
    };
    for (const auto& one : cases) EXPECT_THROW(base::AesDecrypt(one.key, one.cipher), base::Error) << one.why;
    EXPECT_THROW(base::AesEncrypt("short", "text"), base::Error);
}

TEST(Crypto, LinksAreSingleDes) {
    // As the openssl program encrypts "12#true1" and so on with -des-ecb.
    for (const auto& [plain, cipher] : std::vector<std::pair<std::string, std::string>>{
             {"12#true", "882d6d9844af5e93"}, {"123#false", "c8fcf3a2e7fca4d40a90b3f2ae2d28a0"}}) {
        EXPECT_EQ(base::DesEncrypt("link-key", plain), cipher);
        // The extra "0a" is one byte, less than a block, and must not change the result.
        EXPECT_EQ(base::DesDecrypt("link-key", cipher + "0a"), plain);
    }
    for (const char* bad : {"", "882d6d9844af5e9", "882D6D9844AF5E93", "882d6d9844af5e9g", "0000000000000000"})
        EXPECT_THROW(base::DesDecrypt("link-key", bad), base::Error) << bad;
}

TEST(Crypto, Base64IsStrict) {
    for (const auto& [bytes, text] : std::vector<std::pair<std::string, std::string>>{
             {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {std::string("\0\xff\xfe", 3), "AP/+"}}) {
        EXPECT_EQ(base::Base64(bytes), text);
        EXPECT_EQ(base::FromBase64(text), bytes);
    }
    // "Zh==" differs from "Zg==" only in the four bits left over after the byte "f"; accepting it
    // would give one value two spellings.
    for (const char* bad : {"Zg", "Zg=", "Z===", "====", "Zg==Zg==", "Zm9v\n", " Zm9v   ", "Zm_v", "Zh=="})
        EXPECT_THROW(base::FromBase64(bad), base::Error) << bad;
}

TEST(Crypto, RandomTextsHaveTheirFormAndDiffer) {
    std::set<std::string> seen;
    std::set<char> letters;
    for (int i = 0; i < 200; ++i) {
        const std::string text = base::GetRandomString(40);
        ASSERT_EQ(text.size(), 40U);
        letters.insert(text.begin(), text.end());
        const std::string uuid = base::UUID();
        ASSERT_EQ(uuid.size(), 36U);
        // Position 14 holds the version digit of a UUID and position 19 its variant, whose top
        // bits 10 leave only 8, 9, a or b.
        EXPECT_EQ(uuid[14], '4');
        EXPECT_NE(std::string("89ab").find(uuid[19]), std::string::npos);
        EXPECT_TRUE(seen.insert(text).second && seen.insert(uuid).second);
    }
    // 10 digits and 26 letters in two cases. Over 200 texts of 40 characters, 8000 draws, an even
    // generator practically never misses one.
    EXPECT_EQ(letters.size(), 62U);
    EXPECT_EQ(base::GetRandomStringLower(300).find_first_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ"), std::string::npos);
}

TEST(Crypto, SecretsAreEqualOnlyAsAWhole) {
    EXPECT_TRUE(base::SameSecret("token", "token"));
    // Covers nothing, a prefix, a longer text, and a difference in the first or the last
    // character.
    for (const char* other : {"", "toke", "tokens", "Token", "tokem"}) EXPECT_FALSE(base::SameSecret("token", other));
}

}  // namespace
