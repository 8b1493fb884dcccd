/*
 * Writes JSON straight into a text buffer, in the order of the calls. Open fields form a stack:
 * BeginField writes the comma and the name and puts an undecided field on top, its first value or
 * child decides the kind, and EndField writes what closes that kind. The root is closed only in
 * the copy that OutputToString makes, so writing can go on afterwards, and the text is whole only
 * when all other fields have ended. Documents pass from one writer to the next through a few
 * shared atomic places. MinifyJSON stands apart and sends parsed text through the library's
 * writer.
 */
#include "Runtime/Serialize/JSONWrite.h"

#include "Runtime/Core/HexText.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/JSONDocument.h"
#include "Runtime/Serialize/JSONText.h"

#include <atomic>
#include <cmath>
#include <rapidjson/writer.h>

namespace
{
using Buffer = rapidjson::GenericStringBuffer<rapidjson::UTF8<>, JSONAllocator>;

template <class T>
T Read(const char* from)
{
    T characters;
    memcpy(&characters, from, sizeof(characters));
    return characters;
}

/// Whether the text stands in JSON as it is, between quotation marks. Looks at eight characters at a time.
bool IsPlainText(core::string_ref text)
{
    constexpr uint64_t kOnes = 0x0101010101010101;
    constexpr uint64_t kHighBits = kOnes << 7;
    // The subtraction sets the high bit of a byte below the limit: a tab gives 0x09 - 0x20 = 0xE9,
    // an 'a' only 0x41. Bytes from 0x80 on are masked out, so UTF-8 counts as plain. A borrow can
    // spoil only bytes above a real hit, which leaves the answer right.
    const auto isBelow = [](uint64_t characters, uint64_t limit) // whether any of them is
    { return (characters - kOnes * limit) & ~characters & kHighBits; };
    const auto isPlain = [&](uint64_t characters) {
        // The exclusive or turns the character looked for into 0, the one value below 1.
        return !(isBelow(characters, ' ') | isBelow(characters ^ kOnes * '"', 1) |
                 isBelow(characters ^ kOnes * '\\', 1));
    };
    const char* const end = text.data() + text.size();
    if (text.size() >= 8)
    {
        // Ten characters are read as 0 to 7 and then 2 to 9: the last step reaches back rather
        // than past the end.
        for (const char* next = text.data(); next < end - 8; next += 8)
            if (!isPlain(Read<uint64_t>(next)))
                return false;
        return isPlain(Read<uint64_t>(end - 8)); // some of them once more
    }
    if (text.size() >= 4)
        return isPlain(uint64_t(Read<uint32_t>(text.data())) << 32 | Read<uint32_t>(end - 4));
    // Starts with spaces, as bytes left at zero would count as control characters.
    uint64_t characters = kOnes * ' ';
    for (const char character : text)
        characters = characters << 8 | uint8_t(character);
    return isPlain(characters);
}

using PlainWriter = rapidjson::Writer<Buffer, rapidjson::UTF8<>, rapidjson::UTF8<>, JSONAllocator>;

/// Only writes the values: the caller knows what stands between them.
class Writer : PlainWriter
{
public:
    using PlainWriter::PlainWriter;

    // The library's protected Write functions know nothing of commas and colons, so callers set
    // those with this.
    void Mark(char mark) { os_->Put(mark); }
    void Copy(core::string_ref json) { memcpy(os_->Push(json.size()), json.data(), json.size()); }
    void Text(core::string_ref text)
    {
        if (!IsPlainText(text))
            return void(WriteString(text.data(), rapidjson::SizeType(text.size())));
        char* const written = os_->Push(text.size() + 2);
        written[0] = '"';
        memcpy(written + 1, text.data(), text.size());
        written[text.size() + 1] = '"';
    }
    void Number(int64_t value)
    {
        Write([=](char* to) { return rapidjson::internal::i64toa(value, to); });
    }
    void Number(uint64_t value)
    {
        Write([=](char* to) { return rapidjson::internal::u64toa(value, to); });
    }
    void Number(double value)
    {
        if (std::isfinite(value))
            Write([=](char* to) { return rapidjson::internal::dtoa(value, to); });
        else
            WriteDouble(value);
    }
    void Bool(bool value) { WriteBool(value); }

private:
    template <class Function>
    void Write(const Function& function)
    {
        // Room for the longest number is taken first, and what was not used is given back: 42
        // keeps 2 of the 25.
        constexpr size_t kLongest = 25; // of all numbers
        char* const begin = os_->Push(kLongest);
        os_->Pop(kLongest - (function(begin) - begin));
    }
};
} // namespace

/// The text grows as fields are written: there are no values in between.
struct JSONWrite::Document
{
    enum Kind : uint8_t
    {
        kUndecided, // nothing is written yet
        kObject,
        kArray,
        kValue
    };
    struct Field
    {
        Kind kind;
        uint32_t metaFlags; // with those of the fields around it
        bool hasMembers = false;
    };

    /// Writers come and go, often many a second: some wait for the next one, with their memory.
    static std::unique_ptr<Document> Take()
    {
        // The exchange empties the place in the same step, so no two threads get one document.
        for (std::atomic<Document*>& waiting : s_Waiting)
            if (Document* const document = waiting.exchange(nullptr))
                return std::unique_ptr<Document>(document);
        return std::make_unique<Document>();
    }
    static void GiveBack(std::unique_ptr<Document> document)
    {
        constexpr size_t kLargest = 4096;
        // Large buffers are freed, so that waiting documents don't hold much memory.
        if (document->buffer.GetSize() > kLargest)
            return;
        // Clearing comes before the exchange below: from then on another thread may own the
        // document. If all places are taken, it is freed on return.
        document->buffer.Clear();
        document->open.clear();
        // The expected null is set anew for each place, since a failed exchange overwrites it with
        // what it found.
        for (std::atomic<Document*>& waiting : s_Waiting)
            if (Document* none = nullptr; waiting.compare_exchange_strong(none, document.get()))
                return void(document.release());
    }

    Buffer buffer;
    Writer writer{buffer};
    dynamic_array<Field> open{kMemSerialization}; // the root, and the fields that are being written
    static inline std::atomic<Document*> s_Waiting[4];

    /// Gives the writer for the open field's value. Returns null when it has one already.
    Writer* BeginValue(Kind kind = kValue)
    {
        if (open.back().kind != kUndecided)
        {
            LogError("Unexpected node type.");
            return nullptr;
        }
        open.back().kind = kind;
        return &writer;
    }
    /// Begins the next member of the open object or array.
    void BeginMember()
    {
        if (open.back().hasMembers)
            writer.Mark(',');
        open.back().hasMembers = true;
    }
    /// Returns false when the open field has another value already.
    bool OpenObject()
    {
        if (open.back().kind == kObject)
            return true;
        if (!BeginValue(kObject))
            return false;
        writer.Mark('{');
        return true;
    }
};

namespace
{
/// The same text on several lines.
core::string Indent(const core::string& compact)
{
    core::string text;
    size_t depth = 0;
    bool isInString = false;
    const auto breakLine = [&]
    {
        text += '\n';
        text.append(4 * depth, ' ');
    };
    // White space outside of strings would be copied besides the new one, so the text must be
    // compact. {"a":[1]} becomes five lines.
    for (size_t i = 0; i < compact.size(); ++i)
    {
        const char c = compact[i];
        if (isInString)
        {
            text += c;
            // The character behind a backslash is copied without a look, so that an escaped
            // quotation mark does not end the string.
            if (c == '\\')
                text += compact[++i];
            isInString = c != '"';
            continue;
        }
        isInString = c == '"';
        // The next character exists, as complete JSON does not end with an opening bracket. Empty
        // pairs stay on one line.
        const bool isEmpty = (c == '{' || c == '[') && (compact[i + 1] == '}' || compact[i + 1] == ']');
        if (isEmpty)
        {
            text += c;
            text += compact[++i];
            continue;
        }
        if (c == '}' || c == ']')
        {
            --depth;
            breakLine();
        }
        text += c;
        if (c == '{' || c == '[')
            ++depth;
        if (c == '{' || c == '[' || c == ',')
            breakLine();
        if (c == ':')
            text += ' ';
    }
    return text;
}
} // namespace

JSONWrite::JSONWrite(uint64_t flags) : TransferBase(flags), m_Document(Document::Take())
{
    m_Document->open.reserve(64);
    m_Document->open.push_back({Document::kUndecided, kMetaNone});
}

JSONWrite::~JSONWrite()
{
    Document::GiveBack(std::move(m_Document));
}

uint32_t JSONWrite::GetMetaFlags() const
{
    return m_Document->open.back().metaFlags;
}

bool JSONWrite::BeginField(const char* name, uint32_t metaFlags)
{
    if ((metaFlags & kMetaNotInJSON) && HasFlag(kTransferSkipNamesInJSON))
        return false;
    const Document::Field& parent = m_Document->open.back();
    // The first child of an undecided field makes it an object, and a field with a plain value
    // takes no children. Elements of an array have no name, so theirs is dropped.
    if (parent.kind != Document::kArray && !m_Document->OpenObject())
        return false;
    m_Document->BeginMember();
    if (parent.kind == Document::kObject)
    {
        m_Document->writer.Text(name);
        m_Document->writer.Mark(':');
    }
    m_Document->open.push_back({Document::kUndecided, metaFlags | parent.metaFlags});
    return true;
}

void JSONWrite::EndField()
{
    const Document::Kind kind = m_Document->open.back().kind;
    m_Document->open.pop_back();
    // A field in which nothing was written becomes {}, so that its name is not left without a
    // value.
    if (kind == Document::kUndecided)
        m_Document->writer.Copy("{}");
    else if (kind != Document::kValue)
        m_Document->writer.Mark(kind == Document::kObject ? '}' : ']');
}

void JSONWrite::BeginArray()
{
    if (Writer* writer = m_Document->BeginValue(Document::kArray))
        writer->Mark('[');
}

void JSONWrite::SetVersion(int16_t version)
{
    // Room for the longest, "-32768", and its end. The version goes out as a text, which JSONRead
    // turns back into a number.
    char text[8];
    snprintf(text, sizeof(text), "%d", version);
    BeginField("serializedVersion");
    SetStringValue(text);
    EndField();
}

void JSONWrite::SetStringValue(const char* text)
{
    if (Writer* writer = m_Document->BeginValue())
        writer->Text(text);
}

void JSONWrite::SetBool(bool value)
{
    if (Writer* writer = m_Document->BeginValue())
        writer->Bool(value);
}

void JSONWrite::SetInteger(int64_t value)
{
    if (Writer* writer = m_Document->BeginValue())
        writer->Number(value);
}

void JSONWrite::SetInteger64(uint64_t bits, bool isSigned)
{
    if (GetMetaFlags() & kMetaHexadecimal)
    {
        char digits[2 * sizeof(bits) + 1] = {};
        core::BytesToHex(&bits, sizeof(bits), digits);
        SetStringValue(digits);
    }
    else if (isSigned)
    {
        SetInteger(int64_t(bits));
    }
    else if (Writer* writer = m_Document->BeginValue())
    {
        writer->Number(bits);
    }
}

void JSONWrite::SetDouble(double value)
{
    if (Writer* writer = m_Document->BeginValue())
        writer->Number(value == 0 ? 0.0 : value); // zero has no sign in the text
}

void JSONWrite::OutputToString(core::string& text, bool pretty) const
{
    // One more for the closing bracket added below.
    text.reserve(m_Document->buffer.GetSize() + 1);
    text.assign(m_Document->buffer.GetString(), m_Document->buffer.GetSize());
    switch (m_Document->open[0].kind)
    {
    case Document::kUndecided:
        text = "{}";
        break;
    case Document::kObject:
        text += '}';
        break;
    case Document::kArray:
        text += ']';
        break;
    case Document::kValue:
        break;
    }
    if (pretty)
        text = Indent(text);
}

template <>
void JSONWrite::TransferBasicData(const JSONText& json)
{
    // The field counts as a plain value even if the text is an object, so EndField adds no bracket
    // to it.
    if (Writer* writer = m_Document->BeginValue())
        writer->Copy(json.text);
}

template <>
void JSONWrite::TransferBasicData(const JSONMembers& members)
{
    // The shortest object with a member. An empty one adds nothing, not even a comma.
    constexpr size_t kSmallest = 6; // {"":0}
    if (members.object.size() < kSmallest || members.object[0] != '{')
        return;
    if (!m_Document->OpenObject())
        return;
    // The outer brackets go, and the rest counts as one member: behind {"x":1 the object
    // {"a":2,"b":3} adds ,"a":2,"b":3.
    m_Document->BeginMember();
    m_Document->writer.Copy(members.object.substr(1, members.object.size() - 2));
}

bool MinifyJSON(core::string_ref text, core::string& compact)
{
    if (JSONRead(text).GetErrorText()) // some numbers that are too large would end the library's parser
        return false;
    // Iterative parsing keeps deep nesting off the call stack, and full precision gives the
    // nearest double.
    constexpr unsigned kFlags =
        rapidjson::kParseIterativeFlag | rapidjson::kParseNanAndInfFlag | rapidjson::kParseFullPrecisionFlag;
    // The library's stream ends at a zero, which a string_ref need not have.
    const core::string terminated(text, kMemTempAlloc);
    rapidjson::StringStream stream(terminated.c_str());
    rapidjson::GenericReader<rapidjson::UTF8<>, rapidjson::UTF8<>, JSONAllocator> reader;
    Buffer buffer;
    PlainWriter writer(buffer);
    // The reader drives the writer directly, without a tree. The result is assigned last and only
    // on success, so the text may even lie in it.
    if (reader.Parse<kFlags>(stream, writer).IsError())
        return false;
    compact.assign(buffer.GetString(), buffer.GetSize());
    return true;
}
