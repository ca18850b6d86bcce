#include "base/text/encoding.h"

#include <gtest/gtest.h>
#include <iconv.h>

#include "base/text/utf8.h"

namespace {

std::string Encode(std::string text, const char* encoding) {
    const iconv_t converter = iconv_open(encoding, "UTF-8");
    std::string bytes(4 * text.size() + 4, '\0');
    char* from = text.data();
    char* to = bytes.data();
    std::size_t left = text.size();
    std::size_t room = bytes.size();
    EXPECT_EQ(iconv(converter, &from, &left, &to, &room), 0U) << text;
    iconv_close(converter);
    bytes.resize(bytes.size() - room);
    return bytes;
}

TEST(Encoding, IsKnownByTheLetters) {
    const std::pair<const char*, const char*> cases[] = {
        {"windows-1252", "Name;Größe\nBjörn;20 °C"},
        {"windows-1252", "DESCRIÇÃO;SITUAÇÃO\nAÇÕES;NÃO"},  // "ÇÃ" is a common Chinese character, too
        {"windows-1252", "20 °C, 5 € – 6 €, 7 m²…"},
        {"gb18030", "使用API接口之前，请先阅读本手册。"},
        {"gb18030", "id;sex\n1;男\n2;女"},
        {"gb18030", "姓名;年龄\n张三;30"},
        {"big5", "姓名;年齡\n張三;30"},
        {"windows-1251", "Фамилия;Имя\nИванов;Пётр"},
        {"windows-1251", "Откройте «Файл» в Telegram, № 5"},
        {"utf-8", "Name;Größe\nBjörn;姓名"},
        {"utf-16", "Name;Größe\nBjörn;姓名"},
        {"utf-8", ""},
    };
    for (const auto& [encoding, text] : cases) {
        EXPECT_EQ(base::EncodingOf(Encode(text, encoding)), encoding) << text;
        EXPECT_EQ(base::DecodeText(Encode(text, encoding)), text);
    }
}

TEST(Encoding, OneDamagedCharacterChangesNoOther) {
    const std::string many = "Schöne Grüße aus Köln, früh für Übermüdete: äöü";
    EXPECT_EQ(base::DecodeText(many + "\xFC"), many + std::string(base::kReplacement));
    EXPECT_EQ(base::DecodeText("\xEF\xBB\xBF" + many), many);
}

}  // namespace
