#include "Runtime/Serialize/JSONWrite.h"

#include "Runtime/Core/HexText.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/JSONDocument.h"

#include <rapidjson/prettywriter.h>

struct JSONWrite::Document
{
    struct Field
    {
        JSONValue value;
        uint32_t metaFlags;
    };

    JSONPool pool;
    dynamic_array<Field> open{kMemSerialization}; // the root, and the fields that are being written

    JSONValue& Top() { return open.back().value; }
};

JSONWrite::JSONWrite(uint64_t flags) : TransferBase(flags), m_Document(std::make_unique<Document>())
{
    m_Document->open.reserve(64);
    m_Document->open.push_back({JSONValue(rapidjson::kObjectType), kMetaNone});
}

JSONWrite::~JSONWrite() = default;

uint32_t JSONWrite::GetMetaFlags() const
{
    return m_Document->open.back().metaFlags;
}

bool JSONWrite::BeginField(uint32_t metaFlags)
{
    if ((metaFlags & kMetaNotInJSON) && HasFlag(kTransferSkipNamesInJSON))
        return false;
    m_Document->open.push_back({JSONValue(rapidjson::kObjectType), metaFlags | GetMetaFlags()});
    return true;
}

void JSONWrite::EndField(const char* name)
{
    JSONValue value = std::move(m_Document->Top());
    m_Document->open.pop_back();
    JSONValue& parent = m_Document->Top();
    if (parent.IsObject())
        parent.AddMember(JSONValue(name, m_Document->pool), value, m_Document->pool);
    else if (parent.IsArray())
        parent.PushBack(value, m_Document->pool);
    else
        LogError("Unexpected node type.");
}

void JSONWrite::BeginArray()
{
    m_Document->Top().SetArray();
}

void JSONWrite::SetVersion(int16_t version)
{
    char text[8];
    snprintf(text, sizeof(text), "%d", version);
    BeginField();
    SetStringValue(text);
    EndField("serializedVersion");
}

void JSONWrite::SetStringValue(const char* text)
{
    m_Document->Top().SetString(text, m_Document->pool);
}

void JSONWrite::SetBool(bool value)
{
    m_Document->Top().SetBool(value);
}

void JSONWrite::SetInteger(int64_t value)
{
    m_Document->Top().SetInt64(value);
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
        m_Document->Top().SetInt64(int64_t(bits));
    else
        m_Document->Top().SetUint64(bits);
}

void JSONWrite::SetDouble(double value)
{
    m_Document->Top().SetDouble(value == 0 ? 0.0 : value); // zero has no sign in the text
}

void JSONWrite::OutputToString(core::string& text, bool pretty) const
{
    using Buffer = rapidjson::GenericStringBuffer<rapidjson::UTF8<>, JSONAllocator>;
    Buffer buffer;
    const JSONValue& root = m_Document->open[0].value;
    if (pretty)
    {
        rapidjson::PrettyWriter<Buffer, rapidjson::UTF8<>, rapidjson::UTF8<>, JSONAllocator> writer(buffer);
        root.Accept(writer);
    }
    else
    {
        rapidjson::Writer<Buffer, rapidjson::UTF8<>, rapidjson::UTF8<>, JSONAllocator> writer(buffer);
        root.Accept(writer);
    }
    text.assign(buffer.GetString(), buffer.GetSize());
}
