#include "Runtime/Serialize/JSONWrite.h"

#include "Runtime/Core/HexText.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/JSONDocument.h"

#include <rapidjson/writer.h>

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
    };
    using Buffer = rapidjson::GenericStringBuffer<rapidjson::UTF8<>, JSONAllocator>;
    using Writer = rapidjson::Writer<Buffer, rapidjson::UTF8<>, rapidjson::UTF8<>, JSONAllocator>;

    Buffer buffer;
    Writer writer{buffer};
    dynamic_array<Field> open{kMemSerialization}; // the root, and the fields that are being written

    /// Where the open field's value goes. Null when it has one already.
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
    for (size_t i = 0; i < compact.size(); ++i)
    {
        const char c = compact[i];
        if (isInString)
        {
            text += c;
            if (c == '\\')
                text += compact[++i];
            isInString = c != '"';
            continue;
        }
        isInString = c == '"';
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

JSONWrite::JSONWrite(uint64_t flags) : TransferBase(flags), m_Document(std::make_unique<Document>())
{
    m_Document->open.reserve(64);
    m_Document->open.push_back({Document::kUndecided, kMetaNone});
}

JSONWrite::~JSONWrite() = default;

uint32_t JSONWrite::GetMetaFlags() const
{
    return m_Document->open.back().metaFlags;
}

bool JSONWrite::BeginField(const char* name, uint32_t metaFlags)
{
    if ((metaFlags & kMetaNotInJSON) && HasFlag(kTransferSkipNamesInJSON))
        return false;
    Document::Field& parent = m_Document->open.back();
    if (parent.kind == Document::kUndecided || parent.kind == Document::kValue)
    {
        Document::Writer* writer = m_Document->BeginValue(Document::kObject);
        if (!writer)
            return false;
        writer->StartObject();
    }
    if (parent.kind == Document::kObject)
        m_Document->writer.Key(name);
    m_Document->open.push_back({Document::kUndecided, metaFlags | parent.metaFlags});
    return true;
}

void JSONWrite::EndField()
{
    Document::Writer& writer = m_Document->writer;
    const Document::Kind kind = m_Document->open.back().kind;
    m_Document->open.pop_back();
    if (kind == Document::kUndecided)
        writer.StartObject();
    if (kind == Document::kUndecided || kind == Document::kObject)
        writer.EndObject();
    else if (kind == Document::kArray)
        writer.EndArray();
}

void JSONWrite::BeginArray()
{
    if (Document::Writer* writer = m_Document->BeginValue(Document::kArray))
        writer->StartArray();
}

void JSONWrite::SetVersion(int16_t version)
{
    char text[8];
    snprintf(text, sizeof(text), "%d", version);
    BeginField("serializedVersion");
    SetStringValue(text);
    EndField();
}

void JSONWrite::SetStringValue(const char* text)
{
    if (Document::Writer* writer = m_Document->BeginValue())
        writer->String(text);
}

void JSONWrite::SetBool(bool value)
{
    if (Document::Writer* writer = m_Document->BeginValue())
        writer->Bool(value);
}

void JSONWrite::SetInteger(int64_t value)
{
    if (Document::Writer* writer = m_Document->BeginValue())
        writer->Int64(value);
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
    else if (Document::Writer* writer = m_Document->BeginValue())
    {
        writer->Uint64(bits);
    }
}

void JSONWrite::SetDouble(double value)
{
    if (Document::Writer* writer = m_Document->BeginValue())
        writer->Double(value == 0 ? 0.0 : value); // zero has no sign in the text
}

void JSONWrite::OutputToString(core::string& text, bool pretty) const
{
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
