/// The blocks of Unicode by name without blanks, as patterns ask for them: the first code point of each, and the last
/// where the next block doesn't follow at once. From the table Blocks.txt of the Unicode character database.

const TABLE = [
  '0 BasicLatin;80 Latin-1Supplement;100 LatinExtended-A;180 LatinExtended-B;250 IPAExtensions;2B0 SpacingModifierLetters;300 CombiningDiacriticalMarks',
  '370 GreekandCoptic;400 Cyrillic;500 CyrillicSupplement;530 Armenian;590 Hebrew;600 Arabic;700 Syriac;750 ArabicSupplement;780 Thaana;7C0 NKo',
  '800 Samaritan;840 Mandaic;860 SyriacSupplement;870 ArabicExtended-B;8A0 ArabicExtended-A;900 Devanagari;980 Bengali;A00 Gurmukhi;A80 Gujarati',
  'B00 Oriya;B80 Tamil;C00 Telugu;C80 Kannada;D00 Malayalam;D80 Sinhala;E00 Thai;E80 Lao;F00 Tibetan;1000 Myanmar;10A0 Georgian;1100 HangulJamo',
  '1200 Ethiopic;1380 EthiopicSupplement;13A0 Cherokee;1400 UnifiedCanadianAboriginalSyllabics;1680 Ogham;16A0 Runic;1700 Tagalog;1720 Hanunoo;1740 Buhid',
  '1760 Tagbanwa;1780 Khmer;1800 Mongolian;18B0 UnifiedCanadianAboriginalSyllabicsExtended;1900 Limbu;1950 TaiLe;1980 NewTaiLue;19E0 KhmerSymbols',
  '1A00 Buginese;1A20 TaiTham;1AB0 CombiningDiacriticalMarksExtended;1B00 Balinese;1B80 Sundanese;1BC0 Batak;1C00 Lepcha;1C50 OlChiki',
  '1C80 CyrillicExtended-C;1C90 GeorgianExtended;1CC0 SundaneseSupplement;1CD0 VedicExtensions;1D00 PhoneticExtensions;1D80 PhoneticExtensionsSupplement',
  '1DC0 CombiningDiacriticalMarksSupplement;1E00 LatinExtendedAdditional;1F00 GreekExtended;2000 GeneralPunctuation;2070 SuperscriptsandSubscripts',
  '20A0 CurrencySymbols;20D0 CombiningDiacriticalMarksforSymbols;2100 LetterlikeSymbols;2150 NumberForms;2190 Arrows;2200 MathematicalOperators',
  '2300 MiscellaneousTechnical;2400 ControlPictures;2440 OpticalCharacterRecognition;2460 EnclosedAlphanumerics;2500 BoxDrawing;2580 BlockElements',
  '25A0 GeometricShapes;2600 MiscellaneousSymbols;2700 Dingbats;27C0 MiscellaneousMathematicalSymbols-A;27F0 SupplementalArrows-A;2800 BraillePatterns',
  '2900 SupplementalArrows-B;2980 MiscellaneousMathematicalSymbols-B;2A00 SupplementalMathematicalOperators;2B00 MiscellaneousSymbolsandArrows',
  '2C00 Glagolitic;2C60 LatinExtended-C;2C80 Coptic;2D00 GeorgianSupplement;2D30 Tifinagh;2D80 EthiopicExtended;2DE0 CyrillicExtended-A',
  '2E00 SupplementalPunctuation;2E80 CJKRadicalsSupplement;2F00-2FDF KangxiRadicals;2FF0 IdeographicDescriptionCharacters;3000 CJKSymbolsandPunctuation',
  '3040 Hiragana;30A0 Katakana;3100 Bopomofo;3130 HangulCompatibilityJamo;3190 Kanbun;31A0 BopomofoExtended;31C0 CJKStrokes',
  '31F0 KatakanaPhoneticExtensions;3200 EnclosedCJKLettersandMonths;3300 CJKCompatibility;3400 CJKUnifiedIdeographsExtensionA;4DC0 YijingHexagramSymbols',
  '4E00 CJKUnifiedIdeographs;A000 YiSyllables;A490 YiRadicals;A4D0 Lisu;A500 Vai;A640 CyrillicExtended-B;A6A0 Bamum;A700 ModifierToneLetters',
  'A720 LatinExtended-D;A800 SylotiNagri;A830 CommonIndicNumberForms;A840 Phags-pa;A880 Saurashtra;A8E0 DevanagariExtended;A900 KayahLi;A930 Rejang',
  'A960 HangulJamoExtended-A;A980 Javanese;A9E0 MyanmarExtended-B;AA00 Cham;AA60 MyanmarExtended-A;AA80 TaiViet;AAE0 MeeteiMayekExtensions',
  'AB00 EthiopicExtended-A;AB30 LatinExtended-E;AB70 CherokeeSupplement;ABC0 MeeteiMayek;AC00 HangulSyllables;D7B0 HangulJamoExtended-B',
  'D800 HighSurrogates;DB80 HighPrivateUseSurrogates;DC00 LowSurrogates;E000 PrivateUseArea;F900 CJKCompatibilityIdeographs',
  'FB00 AlphabeticPresentationForms;FB50 ArabicPresentationForms-A;FE00 VariationSelectors;FE10 VerticalForms;FE20 CombiningHalfMarks',
  'FE30 CJKCompatibilityForms;FE50 SmallFormVariants;FE70 ArabicPresentationForms-B;FF00 HalfwidthandFullwidthForms;FFF0 Specials;10000 LinearBSyllabary',
  '10080 LinearBIdeograms;10100 AegeanNumbers;10140 AncientGreekNumbers;10190 AncientSymbols;101D0-101FF PhaistosDisc;10280 Lycian;102A0 Carian',
  '102E0 CopticEpactNumbers;10300 OldItalic;10330 Gothic;10350 OldPermic;10380 Ugaritic;103A0-103DF OldPersian;10400 Deseret;10450 Shavian;10480 Osmanya',
  '104B0 Osage;10500 Elbasan;10530 CaucasianAlbanian;10570-105BF Vithkuqi;10600 LinearA;10780-107BF LatinExtended-F;10800 CypriotSyllabary',
  '10840 ImperialAramaic;10860 Palmyrene;10880-108AF Nabataean;108E0 Hatran;10900 Phoenician;10920-1093F Lydian;10980 MeroiticHieroglyphs',
  '109A0 MeroiticCursive;10A00 Kharoshthi;10A60 OldSouthArabian;10A80-10A9F OldNorthArabian;10AC0 Manichaean;10B00 Avestan;10B40 InscriptionalParthian',
  '10B60 InscriptionalPahlavi;10B80-10BAF PsalterPahlavi;10C00-10C4F OldTurkic;10C80 OldHungarian;10D00-10D3F HanifiRohingya;10E60 RumiNumeralSymbols',
  '10E80-10EBF Yezidi;10F00 OldSogdian;10F30 Sogdian;10F70 OldUyghur;10FB0 Chorasmian;10FE0 Elymaic;11000 Brahmi;11080 Kaithi;110D0 SoraSompeng',
  '11100 Chakma;11150 Mahajani;11180 Sharada;111E0 SinhalaArchaicNumbers;11200-1124F Khojki;11280 Multani;112B0 Khudawadi;11300-1137F Grantha;11400 Newa',
  '11480-114DF Tirhuta;11580 Siddham;11600 Modi;11660 MongolianSupplement;11680-116CF Takri;11700-1174F Ahom;11800-1184F Dogra;118A0 WarangCiti',
  '11900-1195F DivesAkuru;119A0 Nandinagari;11A00 ZanabazarSquare;11A50 Soyombo;11AB0 UnifiedCanadianAboriginalSyllabicsExtended-A;11AC0-11AFF PauCinHau',
  '11C00 Bhaiksuki;11C70-11CBF Marchen;11D00 MasaramGondi;11D60-11DAF GunjalaGondi;11EE0-11EFF Makasar;11FB0 LisuSupplement;11FC0 TamilSupplement',
  '12000 Cuneiform;12400 CuneiformNumbersandPunctuation;12480-1254F EarlyDynasticCuneiform;12F90 Cypro-Minoan;13000 EgyptianHieroglyphs',
  '13430-1343F EgyptianHieroglyphFormatControls;14400-1467F AnatolianHieroglyphs;16800 BamumSupplement;16A40 Mro;16A70 Tangsa;16AD0 BassaVah',
  '16B00-16B8F PahawhHmong;16E40-16E9F Medefaidrin;16F00-16F9F Miao;16FE0 IdeographicSymbolsandPunctuation;17000 Tangut;18800 TangutComponents',
  '18B00 KhitanSmallScript;18D00-18D7F TangutSupplement;1AFF0 KanaExtended-B;1B000 KanaSupplement;1B100 KanaExtended-A;1B130 SmallKanaExtension',
  '1B170-1B2FF Nushu;1BC00 Duployan;1BCA0-1BCAF ShorthandFormatControls;1CF00-1CFCF ZnamennyMusicalNotation;1D000 ByzantineMusicalSymbols',
  '1D100 MusicalSymbols;1D200-1D24F AncientGreekMusicalNotation;1D2E0 MayanNumerals;1D300 TaiXuanJingSymbols;1D360-1D37F CountingRodNumerals',
  '1D400 MathematicalAlphanumericSymbols;1D800-1DAAF SuttonSignWriting;1DF00 LatinExtended-G;1E000-1E02F GlagoliticSupplement',
  '1E100-1E14F NyiakengPuachueHmong;1E290 Toto;1E2C0-1E2FF Wancho;1E7E0 EthiopicExtended-B;1E800-1E8DF MendeKikakui;1E900-1E95F Adlam',
  '1EC70-1ECBF IndicSiyaqNumbers;1ED00-1ED4F OttomanSiyaqNumbers;1EE00-1EEFF ArabicMathematicalAlphabeticSymbols;1F000 MahjongTiles;1F030 DominoTiles',
  '1F0A0 PlayingCards;1F100 EnclosedAlphanumericSupplement;1F200 EnclosedIdeographicSupplement;1F300 MiscellaneousSymbolsandPictographs;1F600 Emoticons',
  '1F650 OrnamentalDingbats;1F680 TransportandMapSymbols;1F700 AlchemicalSymbols;1F780 GeometricShapesExtended;1F800 SupplementalArrows-C',
  '1F900 SupplementalSymbolsandPictographs;1FA00 ChessSymbols;1FA70 SymbolsandPictographsExtended-A;1FB00-1FBFF SymbolsforLegacyComputing',
  '20000-2A6DF CJKUnifiedIdeographsExtensionB;2A700 CJKUnifiedIdeographsExtensionC;2B740 CJKUnifiedIdeographsExtensionD',
  '2B820 CJKUnifiedIdeographsExtensionE;2CEB0-2EBEF CJKUnifiedIdeographsExtensionF;2F800-2FA1F CJKCompatibilityIdeographsSupplement',
  '30000-3134F CJKUnifiedIdeographsExtensionG;E0000-E007F Tags;E0100-E01EF VariationSelectorsSupplement;F0000 SupplementaryPrivateUseArea-A',
  '100000-10FFFF SupplementaryPrivateUseArea-B',
].join(';');

/**
 * Stays empty until blockOf is first called and is then kept as long as the module lives, so the
 * table is taken apart once. Both numbers of an entry belong to the block. An older name holds the
 * very pair of its present name, and blockOf hands out these pairs and not copies, so a caller
 * that changed one would change it for later lookups and for the other name too.
 */
const blocks = new Map<string, [first: number, last: number]>();

/// The code points of a block, or nothing when there is none of the name.
export function blockOf(name: string): [first: number, last: number] | undefined {
  // An empty map means that the table hasn't been read yet. The table has rows, so after one pass
  // the size isn't zero again and later calls go straight to the lookup. Nothing in here waits, so
  // no other call can come in while the map is half filled. The older names must be added after
  // the table, because they are looked up in what it has put there.
  if (!blocks.size) {
    // Splits a row into first code point, optional last one and name: '2F00-2FDF KangxiRadicals'
    // gives 2F00, 2FDF and the name, '80 Latin-1Supplement' gives 80, nothing and the name, since
    // a hyphen after the blank belongs to the name. Hexadecimal digits must be upper case and one
    // blank must follow them. A row in another form gives null, which the exclamation mark hides
    // from the type check, and taking it apart below would throw.
    const rows = TABLE.split(';').map((row) => /^([0-9A-F]+)(?:-([0-9A-F]+))? (.+)$/.exec(row)!);
    // Reads the first code point of a row as a hexadecimal number, so 370 is 880. It takes the
    // place of the row and not the row itself, because a block without a stated end also needs the
    // start of the row after it.
    const start = (at: number) => parseInt(rows[at][1], 16);
    // Without a stated end a block reaches up to the start of the next row: BasicLatin at 0 is
    // followed by 80, so it gets 0 to 127. The rows must therefore stay in ascending order, across
    // the lines of the table too, as 1D80 ends just before the 1DC0 that opens the next line.
    // KangxiRadicals states 2FDF because the next block starts at 2FF0; without it 16 code points
    // too many would count. The last row must state its end, as there is no row after it.
    rows.forEach(([, , last, known], at) => blocks.set(known, [start(at), last ? parseInt(last, 16) : start(at + 1) - 1]));
    // what the older standard called them
    for (const [old, now] of [['Greek', 'GreekandCoptic'], ['CombiningMarksforSymbols', 'CombiningDiacriticalMarksforSymbols'], ['PrivateUse', 'PrivateUseArea']]) blocks.set(old, blocks.get(now)!);
  }
  // The name has to be written as in the table, with the same case and hyphens and no blanks;
  // "greek" finds nothing. "Greek" gives 880 to 1023, the same as "GreekandCoptic", as the next
  // row starts at 400, which is 1024. A name that isn't there gives undefined, so a caller must
  // test for that before it takes the pair apart.
  return blocks.get(name);
}
