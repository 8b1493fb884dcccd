/*
 * Turns JSON text into a document in one pass over a writable copy, in which the strings stay. A
 * loop reads value after value and hands each to the document, while a stack of open objects and
 * arrays takes the place of recursion. Rare kinds of values go to a library reader that starts at
 * the same place and feeds the same document. When the pass fails without a known error, the text
 * is copied afresh and the library parses it from the beginning to name the error.
 */
#include "Runtime/Serialize/ParseJSON.h"

#include "Runtime/Core/DynamicArray.h"

#include <array>
#include <charconv>
#include <cstdlib>
#include <cstring>

namespace
{
constexpr unsigned kFlags = rapidjson::kParseInsituFlag | rapidjson::kParseNanAndInfFlag;

/// The characters that may stand in a string as they are. The zero behind the text is none of them.
constexpr std::array<bool, 256> kIsPlain = []
{
    std::array<bool, 256> isPlain{};
    for (int character = ' '; character < 256; ++character)
        isPlain[character] = character != '"' && character != '\\';
    return isPlain;
}();

bool IsDigit(char character)
{
    return character >= '0' && character <= '9';
}

/// Whether a number that no double holds is too large, and not too small.
bool IsTooLarge(const char* digits)
{
    const char* const point = digits + strspn(digits, "0123456789");
    const char* const first = digits + strspn(digits, "0.");
    const char* const end = digits + strspn(digits, "0123456789.");
    const long exponent = *end == 'e' || *end == 'E' ? strtol(end + 1, nullptr, 10) : 0;
    // Compares the exponent with the place of the first digit that is not zero, counted from the
    // decimal point. "1e400" gives 400 > -1, which is too large; "0.001e-400" gives -400 > 3,
    // which is too small.
    return exponent > first - point;
}

/// Quicker than the library's parser, which is asked for what is rare: strings with escapes, "NaN", and most errors.
class Parser
{
public:
    Parser(core::string& text, JSONDocument& document)
        : m_Begin(text.data()), m_End(text.data() + text.size()), m_Next(text.data()), m_Document(document)
    {
    }

    bool Parse()
    {
        do
        {
            const char first = PeekBehindSpace();
            if (first == '{' || first == '[')
            {
                Begin(first == '{');
                // Only right behind the opening bracket may the closing one stand in place of a
                // value: in "[1,]" it is read as a value and fails.
                if (!Accept(m_Open.back().end))
                {
                    if (first == '{' && !ParseName())
                        return false;
                    continue;
                }
                End();
            }
            else if (!ParsePlainValue(first))
                return false;
            if (!GoOn())
                return false;
        } while (!m_Open.empty());
        return PeekBehindSpace() == '\0';
    }

    /// Returns what is wrong, unless that is for the library to find out.
    rapidjson::ParseResult GetError() const { return m_Error; }

private:
    struct Open
    {
        char end; ///< of an object or array
        rapidjson::SizeType count;
    };

    char PeekBehindSpace()
    {
        while (*m_Next == ' ' || *m_Next == '\n' || *m_Next == '\r' || *m_Next == '\t')
            ++m_Next;
        return *m_Next;
    }
    bool Accept(char character)
    {
        if (PeekBehindSpace() != character)
            return false;
        ++m_Next;
        return true;
    }
    bool AcceptWord(const char* word)
    {
        const size_t length = strlen(word);
        if (strncmp(m_Next, word, length) != 0)
            return false;
        m_Next += length;
        return true;
    }

    // --- Objects and arrays ---

    void Begin(bool isObject)
    {
        ++m_Next;
        m_Open.push_back({isObject ? '}' : ']', 0});
        isObject ? m_Document.StartObject() : m_Document.StartArray();
    }
    void End()
    {
        // The document takes `count` values, or pairs of name and value, off its stack, so the
        // count has to be exact.
        const Open ended = m_Open.back();
        m_Open.pop_back();
        ended.end == '}' ? m_Document.EndObject(ended.count) : m_Document.EndArray(ended.count);
    }
    bool ParseName() { return PeekBehindSpace() == '"' && ParseString() && Accept(':'); }

    /// Goes to the next value, past all that ends with this one.
    bool GoOn()
    {
        // A container that ends is itself a value of the one around it, hence the loop. In
        // "[[1],2]", the bracket behind the 1 ends the inner array, which then counts as the first
        // value of the outer one, and the comma leads to the 2.
        while (!m_Open.empty())
        {
            Open& open = m_Open.back();
            ++open.count;
            if (Accept(','))
                return open.end == ']' || ParseName();
            if (!Accept(open.end))
                return false;
            End();
        }
        return true;
    }

    // --- What holds no others ---

    bool ParsePlainValue(char first)
    {
        switch (first)
        {
        case '"':
            return ParseString();
        case 't':
            return AcceptWord("true") && m_Document.Bool(true);
        case 'f':
            return AcceptWord("false") && m_Document.Bool(false);
        case 'n':
            return AcceptWord("null") && m_Document.Null();
        default:
            return ParseNumber();
        }
    }

    bool ParseString()
    {
        char* const string = m_Next + 1;
        char* end = string;
        while (kIsPlain[uint8_t(*end)])
            ++end;
        if (*end != '"')
            return ParseRareValue();
        *end = '\0';
        m_Next = end + 1;
        // The false forbids a copy, so the document points into the buffer. A zero has replaced
        // the closing quote there, which is why a second parse needs the text anew.
        return m_Document.String(string, rapidjson::SizeType(end - string), false);
    }

    bool ParseNumber()
    {
        constexpr double kPowersOfTen[] = {1e0, 1e1, 1e2,  1e3,  1e4,  1e5,  1e6, 1e7,
                                           1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14};
        constexpr int kLongest = 16; // 15 digits and a point
        const bool isNegative = *m_Next == '-';
        const char* const digits = m_Next + isNegative;
        if (!IsDigit(*digits))
            return ParseRareValue();
        uint64_t number = 0; // all digits, as if there were no decimal point
        const auto readDigits = [&](const char* next)
        {
            for (; IsDigit(*next); ++next)
                number = number * 10 + (*next - '0');
            return next;
        };
        // Of "01" only the 0 is read. The 1 then fails, because a comma, a bracket or the end is
        // expected there.
        const char* const point = *digits == '0' ? digits + 1 : readDigits(digits);
        const bool isWhole = *point != '.';
        const char* const end = isWhole ? point : readDigits(point + 1);
        if (!isWhole && end == point + 1)
            return false;
        const bool hasExponent = *end == 'e' || *end == 'E';
        // Too many digits may have overflowed `number`, which is then thrown away. Past this check
        // a fraction has at most 14 digits behind the point, so the table of powers suffices.
        if (hasExponent || end - digits > kLongest)
            return ParseLongNumber(digits, isWhole && !hasExponent);
        m_Next += end - m_Next;
        if (isWhole)
            return isNegative ? m_Document.Int64(-int64_t(number)) : m_Document.Uint64(number);
        // For "-12.50", `number` is 1250 and two digits follow the point: 1250 / 100 is 12.5, and
        // the sign comes last.
        const double value = double(int64_t(number)) / kPowersOfTen[end - point - 1]; // the nearest: both are exact
        return m_Document.Double(isNegative ? -value : value);
    }
    bool ParseLongNumber(const char* digits, bool isWhole)
    {
        const bool isNegative = *m_Next == '-';
        // Whole numbers stay integers while 64 bits hold them: 18446744073709551615 does, and one
        // more becomes a double. Others must not get here, since the conversion to an integer
        // would stop at the point or exponent and succeed.
        if (int64_t number; isWhole && isNegative && Convert(number))
            return m_Document.Int64(number);
        if (uint64_t number; isWhole && !isNegative && Convert(number))
            return m_Document.Uint64(number);
        double number;
        const auto [end, error] = std::from_chars(m_Next, m_End, number);
        if (error == std::errc())
        {
            m_Next += end - m_Next;
            return m_Document.Double(number);
        }
        if (IsTooLarge(digits))
        {
            m_Error.Set(rapidjson::kParseErrorNumberTooBig, m_Next - m_Begin);
            return false;
        }
        // Even when the value is out of range, `end` lies behind the number. What is too small
        // becomes a zero with its sign.
        m_Next += end - m_Next;
        return m_Document.Double(isNegative ? -0.0 : 0.0);
    }
    template <class Number>
    bool Convert(Number& number)
    {
        const auto [end, error] = std::from_chars(m_Next, m_End, number);
        if (error != std::errc())
            return false;
        m_Next += end - m_Next;
        return true;
    }

    bool ParseRareValue()
    {
        rapidjson::InsituStringStream stream(m_Next);
        rapidjson::GenericReader<rapidjson::UTF8<>, rapidjson::UTF8<>, JSONAllocator> reader;
        const rapidjson::ParseResult result =
            reader.Parse<kFlags | rapidjson::kParseStopWhenDoneFlag>(stream, m_Document);
        if (!result.IsError())
            m_Next += stream.Tell();
        else if (*m_Next != '\0') // the end means another error when something is open
            m_Error.Set(result.Code(), m_Next - m_Begin + result.Offset());
        return !result.IsError();
    }

    const char* const m_Begin;
    const char* const m_End;
    char* m_Next;
    JSONDocument& m_Document;
    dynamic_array<Open> m_Open{kMemTempAlloc};
    rapidjson::ParseResult m_Error;
};
} // namespace

rapidjson::ParseResult ParseJSON(core::string_ref text, core::string& buffer, JSONDocument& document)
{
    // The text may be copied a second time below, so it must not be a view into `buffer`, which
    // the parser changes.
    buffer = text;
    Parser parser(buffer, document);
    bool isParsed = false;
    const auto parse = [&](JSONDocument&) { return isParsed = parser.Parse(); };
    // Populate takes the finished value off the document's stack on success and clears the stack
    // otherwise, so the second parse starts from nothing. It does not set the document's own parse
    // result: callers go by what is returned here.
    document.Populate(parse);
    if (isParsed || parser.GetError().IsError())
        return parser.GetError();
    buffer = text;
    return document.ParseInsitu<kFlags | rapidjson::kParseIterativeFlag>(buffer.data());
}
