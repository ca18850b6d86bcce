/*
 * Checks the callback cipher against ciphertexts made elsewhere, against its own answers and
 * against damaged input, and then the small XML reader and writer. The samples in kSealed are
 * signed over one fixed timestamp and nonce, which With supplies. The fault cases sign their own
 * texts with the same pair, so that they get past the signature to the step under test. FaultOf
 * turns a CryptError into its number, and 0 stands for no fault.
 */
#include "chat/platforms/callback_cipher.h"

#include <gtest/gtest.h>

#include "chat/platforms/flat_xml.h"

namespace {

using chat::CryptError;

const std::string kToken = "QDG6eK";
const std::string kKey = "jWmYm7qr5nMoAUwZRjGtBxmz3KA1tkAj3ykkR6q2B2C";
const std::string kOddKey = "abcdefghijklmnopqrstuvwxyz0123456789ABCDEFG";  // its last character has bits to spare

// Made with the npm package @wecom/crypto.
struct Sealed {
    // `text` is the ciphertext in Base64, and `signature` covers it together with the token and
    // the timestamp and nonce of With.
    std::string key, receiver, message, text, signature;
};
// The order counts: the fault test takes entry 1 as its good sample. The lengths reach the edges
// of the padding to 32 bytes. 41 characters, the 3 of "ww1" and the 20 bytes in front of a message
// make 64, so a whole block of padding follows and the text has 96 bytes, or 128 characters.
const Sealed kSealed[] = {
    {kKey, "ww1", "<xml><ToUserName>ww1</ToUserName><Event>kf_msg_or_event</Event></xml>",
     "sKqRbbiSUnDhFHOvPjtUMSmQPYuD4WhpUoMH7WTKu529kO0M74R1dTuFZuf53uuhxhGioOlWYQxvxsOoWvlGZNd3on8BnTSQE3sKqHuy2XUqnkke"
     "3Yj2zQ5IE3j8pJ42",
     "f8790e2c876a0f6df620902f7d5b1ecf55fab3f7"},
    {kKey, "ww1", "1616140317555161061",
     "sKqRbbiSUnDhFHOvPjtUMWzf2R8PrpMiTTPaicBgqZmpKvdvkJtn+nr0B+XSa7p9Usw/lMHCN4u3ocUAqLsUGA==",
     "cc0e43fa4ee2798f58927a376a8508d336997052"},
    {kOddKey, "ww1", std::string(41, 'x'),
     "Q3stYC6hdFzMh9T8HCvyDKJ9PPx1UyQtBg+yy3B5U4sE+IOv25vS0ipx5+vmVivV0lVem/mv7kNnJrGbcGgLKOt7ou5k/0yl3bp211OXA3Rci/F/"
     "aZLKl8E3s7k78IgS",
     "0188353ee34b8500b7b65387468f73642f613656"},
    {kOddKey, "", "", "Q3stYC6hdFzMh9T8HCvyDAEUkbyPmjvcgo5RsVQcv0g=", "16999e31eebbc6602f415e6e598d866e48c1f369"},
};

// A different timestamp or nonce here would invalidate each signature in kSealed.
chat::CallbackSignature With(std::string signature) { return {std::move(signature), "1409659813", "1372623149"}; }
std::string Envelope(const std::string& text) { return "<xml><Encrypt><![CDATA[" + text + "]]></Encrypt></xml>"; }

// Catches CryptError alone: another exception leaves the call and fails the test, instead of
// passing for a number.
template <class Call>
int FaultOf(const Call& call) {
    try {
        call();
    } catch (const CryptError& error) {
        return error.ErrCode();
    }
    return 0;
}

TEST(CallbackCipher, ReadsWhatThePlatformsSend) {
    for (const Sealed& sealed : kSealed) {
        const chat::WXBizMsgCrypt wecom(kToken, sealed.key, sealed.receiver);
        EXPECT_EQ(wecom.VerifyUrl(With(sealed.signature), sealed.text), sealed.message);
        EXPECT_EQ(wecom.Decrypt(With(sealed.signature), Envelope(sealed.text)), sealed.message);
        // The samples name "ww1" or nobody as their receiver, yet an account called "wx1" reads
        // them, because its receiver code of 0 accepts whoever a message is for. The added "="
        // shows that a key is also taken with its padding.
        const chat::Encryptor wechat("wx1", kToken, sealed.key + "=");
        EXPECT_EQ(wechat.Decrypt(With(sealed.signature), Envelope(sealed.text)), sealed.message);
    }
}

TEST(CallbackCipher, AnswersCanBeReadBack) {
    const chat::Encryptor cipher("wx1", kToken, kOddKey);
    // With the 20 bytes in front and the 3 of "wx1", 9 and 41 fill 32 and 64 bytes exactly and
    // need a whole block of padding, 10 goes one byte beyond a block, and 5000 leaves room for a
    // single byte of padding.
    for (const std::size_t size : {0, 9, 10, 41, 5000}) {
        const std::string message(size, 'y');
        const std::string body = cipher.Encrypt(message);
        chat::XmlFields answer = chat::ReadXml(body);
        // A name that the answer lacks would give an empty string here, and the signature would no
        // longer fit.
        EXPECT_EQ(cipher.Decrypt({answer["MsgSignature"], answer["TimeStamp"], answer["Nonce"]}, body), message);
    }
}

TEST(CallbackCipher, NamesFaultsAsThePlatformsDo) {
    const Sealed& good = kSealed[1];
    const chat::WXBizMsgCrypt wecom(kToken, kKey, "ww1");
    const chat::Encryptor wechat("wx1", kToken, kKey);
    const auto cut = [&](std::size_t size) { return good.text.substr(0, size); };
    const struct {
        std::string name, text;
        int wecom, wechat;
    } cases[] = {{"no Base64", "%%%", -40010, -40010},
                 {"less than a block", "AAAA", -40007, -40007},
                 {"a part of a block", std::string(44, 'A'), -40007, -40007},
                 {"nothing", "", -40007, -40007}};
    for (const auto& [name, text, of_wecom, of_wechat] : cases) {
        // The signature depends on the token and not on the receiver, so the one made by `wecom`
        // holds for `wechat` too.
        const auto with = With(wecom.Signature("1409659813", "1372623149", text));
        EXPECT_EQ(FaultOf([&] { wecom.VerifyUrl(with, text); }), of_wecom) << name;
        EXPECT_EQ(FaultOf([&] { wechat.VerifyUrl(with, text); }), of_wechat) << name;
    }
    // Garbage of any length never reads beyond its end.
    for (std::size_t size = 4; size <= good.text.size(); size += 4) {
        // Going in steps of 4 keeps the text valid Base64, so the fault has to come from a later
        // step. Which number it gets depends on the length, hence the check for anything but 0.
        const std::string text = cut(size - 4) + "AAAA";
        const auto with = With(wecom.Signature("1409659813", "1372623149", text));
        EXPECT_NE(FaultOf([&] { wecom.VerifyUrl(with, text); }), 0) << size;
    }

    // This sample's signature begins with "c", so putting "0" there is sure to change it.
    EXPECT_EQ(FaultOf([&] { wecom.VerifyUrl(With("0" + good.signature.substr(1)), good.text); }), -40001);
    EXPECT_EQ(FaultOf([&] { wechat.VerifyUrl(With("0" + good.signature.substr(1)), good.text); }), -40003);
    EXPECT_EQ(FaultOf([&] { wecom.Decrypt(With(good.signature), "<xml><Encrypt>"); }), -40002);
    EXPECT_EQ(FaultOf([&] { wechat.Decrypt(With(good.signature), "<xml><Encrypt>"); }), -40007);
    // Token and key are the same as before, which leaves the receiver as the one thing that can be
    // refused.
    const chat::WXBizMsgCrypt other(kToken, kKey, "ww2");
    EXPECT_EQ(FaultOf([&] { other.VerifyUrl(With(good.signature), good.text); }), -40005);
}

TEST(FlatXml, TakesNothingThatReachesOutOrGrows) {
    chat::XmlFields fields =
        chat::ReadXml("<x><A><![CDATA[<b> & <!DOCTYPE c>]]></A><B>1 &lt; 2</B><C><D>deep</D></C><E/></x>");
    EXPECT_EQ(fields["A"], "<b> & <!DOCTYPE c>");
    EXPECT_EQ(fields["B"], "1 < 2");
    EXPECT_EQ(fields["E"], "");
    // In turn: an entity that names a file, a bare document type, a missing end tag, plain words,
    // nothing at all, and a well-formed document of 2 MiB, twice the limit.
    for (const std::string& text :
         {std::string("<!DOCTYPE x [<!ENTITY e SYSTEM \"file:///etc/passwd\">]><x><A>&e;</A></x>"),
          std::string("<!DOCTYPE x><x/>"), std::string("<x><A></x>"), std::string("no XML"), std::string(),
          "<x>" + std::string(2 << 20, ' ') + "</x>"})
        EXPECT_THROW(chat::ReadXml(text), base::Error) << text.substr(0, 80);
    EXPECT_EQ(chat::XmlElement("A", "1 < 2 & \x01]]>"), "<A>1 &lt; 2 &amp; ]]&gt;</A>");
}

}  // namespace
