/*
 * Checks that the encoding of short texts is recognised from their bytes alone. Encode first turns
 * each UTF-8 sample into the old encoding with iconv, and the functions under test must then find
 * the encoding and bring the same text back. Further cases cover texts that read well in several
 * encodings and UTF-8 with a damaged byte.
 */
#include "base/text/encoding.h"

#include <gtest/gtest.h>
#include <iconv.h>

#include "base/text/old_encodings.h"
#include "base/text/utf8.h"

namespace {

std::string Encode(std::string text, const char* encoding) {
    const iconv_t converter = iconv_open(encoding, "UTF-8");
    // Ample room: UTF-16 needs two bytes for an ASCII letter, and two more for the mark in front.
    std::string bytes(4 * text.size() + 4, '\0');
    char* from = text.data();
    char* to = bytes.data();
    std::size_t left = text.size();
    std::size_t room = bytes.size();
    // iconv returns how many letters it could only replace by similar ones, so 0 shows that the
    // encoding has every letter of the sample.
    EXPECT_EQ(iconv(converter, &from, &left, &to, &room), 0U) << text;
    iconv_close(converter);
    // `room` is what iconv left unused.
    bytes.resize(bytes.size() - room);
    return bytes;
}

TEST(Encoding, IsKnownByTheLetters) {
    // Each pair has the expected encoding and the sample. Many samples look like small tables,
    // with an ASCII heading or separators, so few bytes are left to tell by.
    const std::pair<const char*, const char*> cases[] = {
        {"windows-1252", "Name;Größe\nBjörn;20 °C"},
        {"windows-1252", "DESCRIÇÃO;SITUAÇÃO\nAÇÕES;NÃO"},  // "ÇÃ" is a common Chinese character, too
        {"windows-1252", "20 °C, 5 € – 6 €, 7 m²…"},
        {"windows-1252", "Louÿs"},
        {"windows-1252", "price\n£5.00"},
        {"windows-1250", "imię;miasto\nPaweł;Łódź"},
        {"windows-1254", "ad;şehir\nIşık;Ağrı"},
        {"gb18030", "使用API接口之前，请先阅读本手册。"},
        {"gb18030", "id;sex\n1;男\n2;女"},
        {"gb18030", "姓名;年龄\n张三;30"},
        {"big5", "姓名;年齡\n張三;30"},
        {"cp932", "名前;住所\nさくら;東京"},
        {"windows-1251", "Фамилия;Имя\nИванов;Пётр"},
        {"windows-1251", "Откройте «Файл» в Telegram, № 5"},
        {"windows-1251", "ФАМИЛИЯ;ИМЯ\nИВАНОВ;ПЁТР"},
        {"windows-1253", "όνομα;πόλη\nΜαρία;Αθήνα"},
        {"windows-1255", "שם;עיר\nמשה;חיפה"},
        {"windows-1256", "اسم;مدينة\nأحمد;القاهرة"},
        // Of a spreadsheet program that saves "for DOS" or "for a Mac", or of an old server.
        {"cp850", "Name;Ort\nMüller;Köln"},
        {"cp866", "Имя;Город\nИван;Москва"},
        {"koi8-u", "Имя;Город\nИван Петров;Москва"},
        {"macintosh", "nome;cidade\nJoão Conceição;São Paulo"},
        {"windows-874", "ชื่อ;เมือง\nสมชาย;กรุงเทพ"},
        {"cp932", "ﾔﾏﾀﾞ ﾀﾛｳ"},  // in half width, as Japanese banks have it
        {"utf-8", "Name;Größe\nBjörn;姓名"},
        {"utf-16", "Name;Größe\nBjörn;姓名"},
        {"utf-8", ""},
    };
    for (const auto& [encoding, text] : cases) {
        EXPECT_EQ(base::EncodingOf(Encode(text, encoding)), encoding) << text;
        // No content type is given, so the text comes back only if the guess is right.
        EXPECT_EQ(base::DecodeText(Encode(text, encoding)), text);
    }
}

TEST(Encoding, IsAGuessWhereATextReadsWellInSeveral) {
    // The last column has the readings, best first. They leave out the line "name", which is ASCII
    // and the same in all of them. The byte 0xE8 is "è" in windows-1252 and "č" in windows-1250,
    // so both readings of "Père" are possible.
    const std::tuple<const char*, const char*, std::vector<std::string>> cases[] = {
        {"windows-1252", "Größe", {"Größe\n"}},
        {"windows-1252", "name\nPère", {"Père\n", "Pčre\n"}},
        {"gb18030", "北京", {"北京\n", "控儔\n", "굇쑴\n"}},
    };
    for (const auto& [encoding, text, wanted] : cases) {
        std::vector<std::string> texts;
        for (const auto& reading : base::LikelyReadings(Encode(text, encoding), base::OldEncodings::Windows))
            texts.push_back(reading.text);
        // Compares the whole list, so an additional reading or another order fails too.
        EXPECT_EQ(texts, wanted);
    }
}

TEST(Encoding, OneDamagedCharacterChangesNoOther) {
    // Has eleven letters beyond ASCII, enough to outweigh one invalid byte; with fewer than four
    // the text would no longer count as UTF-8.
    const std::string many = "Schöne Grüße aus Köln, früh für Übermüdete: äöü";
    // 0xFC is "ü" in windows-1252 but never occurs in UTF-8. It must become one replacement sign,
    // while the umlauts before it stay.
    EXPECT_EQ(base::DecodeText(many + "\xFC"), many + std::string(base::kReplacement));
    // The mark must not show up in the text.
    EXPECT_EQ(base::DecodeText("\xEF\xBB\xBF" + many), many);
}

}  // namespace
