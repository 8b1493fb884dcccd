/*
 * Parses the whole text at once and then looks values up in the resulting tree. The list of open
 * fields works as a stack: BeginField and BeginElement put a value on top, the getters convert
 * what lies there, and EndField takes it off, so a begin that succeeded needs its end. An open
 * field also holds what its children share: flags, the type name for old names, the stored version
 * and how far its members were read in order. The entries point into the tree, which must not
 * change after parsing.
 */
#include "Runtime/Serialize/JSONRead.h"

#include "Runtime/Core/HexText.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/JSONText.h"
#include "Runtime/Serialize/ParseJSON.h"

#include <rapidjson/error/en.h>

#include <algorithm>

// The order of the members matters: the pool uses the first values and the allocator, and the root
// uses the pool, so they are built after what they need and destroyed before it.
struct JSONRead::Document
{
    static constexpr int32_t kUnknownVersion = -1;

    struct Field
    {
        const JSONValue* value;
        const char* typeName; // old names of the fields inside are registered under it
        uint32_t metaFlags;
        int32_t version = kUnknownVersion;
        int16_t requestedVersion = 1;
        uint32_t readInOrder = 0; // so many members, from the first one on
    };

    static constexpr size_t kFirstValues = 4096; // most texts need no more, and no other memory
    static constexpr size_t kMoreValues = 65536; // at a time, for those that do
    static constexpr size_t kParserStack = 2048;

    core::string text; // strings of the document stay in it
    alignas(16) uint8_t firstValues[kFirstValues];
    JSONAllocator allocator;
    JSONPool pool{firstValues, sizeof(firstValues), kMoreValues, &allocator};
    JSONDocument root{&pool, kParserStack, &allocator};
    rapidjson::ParseResult result;
    dynamic_array<Field> open{kMemSerialization}; // the root, and the fields that are being read

    Field& Top() { return open.back(); }
    const JSONValue& Value() const { return *open.back().value; }
};

namespace
{
core::string_ref TextOf(const JSONValue& value)
{
    return core::string_ref(value.GetString(), value.GetStringLength());
}

/// Quicker than to measure the name first.
bool IsSame(core::string_ref text, const char* name)
{
    // The end of the name is tested first, so nothing behind it is read. The last line refuses a
    // text that is only the beginning: "vol" does not match "volume".
    for (const char character : text)
        if (*name == '\0' || *name++ != character)
            return false;
    return *name == '\0';
}

/// Towards zero, and to the nearest number there is.
int64_t Truncate(double value)
{
    constexpr double kLimit = 9223372036854775808.0;
    // Written this way round, the test also catches NaN, which gives 0. The cast below is defined
    // only within the range of the type, so 1e30 must not reach it.
    if (!(value < kLimit))
        return value >= kLimit ? INT64_MAX : 0;
    return value < -kLimit ? INT64_MIN : int64_t(value);
}

// A template, since JSONRead::Document is private and cannot be named here. The parent must be an
// object.
template <class Field>
const JSONValue* FindMember(Field& parent, const char* name)
{
    const JSONValue& object = *parent.value;
    if (parent.readInOrder < object.MemberCount()) // most texts have them in the order in which they are wanted
    {
        const auto& next = object.MemberBegin()[parent.readInOrder];
        if (IsSame(TextOf(next.name), name))
        {
            // Only a hit moves on. With members a, b, c and requests for a, c, b, the c is
            // searched for and b is still found here.
            ++parent.readInOrder;
            return &next.value;
        }
    }
    JSONValue::ConstMemberIterator found = object.FindMember(name);
    for (const char* old = ""; found == object.MemberEnd(); found = object.FindMember(old))
    {
        // Takes the old name tried last and gives the next one, until null ends the search. The
        // present name was tried before, so it wins over old ones.
        old = FindOldFieldName(parent.typeName, name, old);
        if (!old)
            return nullptr;
    }
    return &found->value;
}
} // namespace

JSONRead::JSONRead(core::string_ref text, uint64_t flags)
    : TransferBase(flags), m_Document(std::make_unique_for_overwrite<Document>())
{
    constexpr core::string_ref kByteOrderMark = "\xEF\xBB\xBF"; // some editors begin with it
    if (text.starts_with(kByteOrderMark))
        text.remove_prefix(kByteOrderMark.size());
    m_Document->result = ParseJSON(text, m_Document->text, m_Document->root);
    m_Document->open.reserve(64);
    m_Document->open.push_back({&m_Document->root, nullptr, kMetaNone});
}

JSONRead::~JSONRead() = default;

const char* JSONRead::GetErrorText() const
{
    const rapidjson::ParseResult& result = m_Document->result;
    return result.IsError() ? rapidjson::GetParseError_En(result.Code()) : nullptr;
}

size_t JSONRead::GetErrorOffset() const
{
    return m_Document->result.Offset();
}

bool JSONRead::BeginField(const char* name, const char* typeName, uint32_t metaFlags)
{
    // Fields inside change this too, but the outer EndField comes last and sets it again.
    m_DidRead = false;
    Document::Field& parent = m_Document->Top();
    if (((metaFlags & kMetaNotInJSON) && HasFlag(kTransferSkipNamesInJSON)) || !parent.value->IsObject())
        return false;
    const JSONValue* value = FindMember(parent, name);
    if (!value)
        return false;
    // Flags add up on the way down, so that kMetaHexadecimal on an array holds for its elements.
    m_Document->open.push_back({value, typeName, parent.metaFlags | metaFlags});
    return true;
}

void JSONRead::BeginElement(size_t index, const char* typeName)
{
    const Document::Field& array = m_Document->Top();
    // The present value must be an array that has this element, as GetArraySize tells.
    m_Document->open.push_back({&(*array.value)[rapidjson::SizeType(index)], typeName, array.metaFlags});
}

template <>
void JSONRead::TransferBasicData(JSONMemberVisitor& visitor)
{
    const Document::Field object = m_Document->Top(); // the list may move
    if (!object.value->IsObject())
        return;
    for (const auto& member : object.value->GetObject())
    {
        // The visitor reads from the top of the list and must leave it as it was, or EndField
        // takes off the wrong entry.
        m_Document->open.push_back({&member.value, nullptr, object.metaFlags});
        visitor(TextOf(member.name));
        EndField();
    }
}

void JSONRead::EndField()
{
    m_Document->open.pop_back();
    m_DidRead = true;
}

void JSONRead::SetRequestedTypeName(const char* typeName)
{
    m_Document->Top().typeName = typeName;
}

const JSONValue& JSONRead::GetValue() const
{
    return m_Document->Value();
}

bool JSONRead::IsNull() const
{
    return m_Document->Value().IsNull();
}

bool JSONRead::IsObject() const
{
    return m_Document->Value().IsObject();
}

int64_t JSONRead::GetArraySize() const
{
    const JSONValue& value = m_Document->Value();
    return value.IsArray() ? int64_t(value.Size()) : -1;
}

int32_t JSONRead::GetSerializedVersion()
{
    if (m_Document->Top().version == Document::kUnknownVersion)
    {
        int32_t version = 1;
        Transfer(version, "serializedVersion");
        // Top is asked again, since Transfer opens a field and the list may move. Without the
        // member the version stays 1; the text "3", as JSONWrite::SetVersion makes it, is read as
        // 3.
        m_Document->Top().version = version;
    }
    return m_Document->Top().version;
}

void JSONRead::SetVersion(int16_t version)
{
    m_Document->Top().requestedVersion = version;
}

bool JSONRead::IsCurrentVersion()
{
    return GetSerializedVersion() == m_Document->Top().requestedVersion;
}

bool JSONRead::GetBool() const
{
    const JSONValue& value = m_Document->Value();
    if (value.IsNumber())
        return value.GetDouble() != 0;
    // Of texts, only "true" counts, in upper or lower case: "1" is false, though the number 1 is
    // true.
    return value.IsTrue() || (value.IsString() && core::EqualsIgnoringCase(value.GetString(), "true"));
}

double JSONRead::GetDouble() const
{
    const JSONValue& value = m_Document->Value();
    if (value.IsNumber())
        return value.GetDouble();
    return value.IsString() ? core::StringToFloat(value.GetString()) : 0;
}

/// The field keeps the low bits of the result.
int64_t JSONRead::GetInteger(bool isUnsigned, size_t size) const
{
    const JSONValue& value = m_Document->Value();
    if (value.IsInt64())
        return value.GetInt64();
    // Whole numbers above INT64_MAX keep their bits. The caller's cast then cuts the result: 300
    // ends as 44 in a uint8_t.
    if (value.IsNumber())
        return value.IsUint64() ? int64_t(value.GetUint64()) : Truncate(value.GetDouble());

    const bool isTruthValue = isUnsigned && (m_Document->Top().metaFlags & kMetaBool);
    if (value.IsString())
    {
        if (isTruthValue && core::EqualsIgnoringCase(value.GetString(), "true"))
            return 1;
        return core::StringToInt64(TextOf(value));
    }
    // A JSON true gives 1 only in a one-byte unsigned field with kMetaBool. Everything else that
    // gets here gives 0.
    return isTruthValue && size == 1 && value.IsTrue();
}

void JSONRead::ReadInteger64(void* data, bool isSigned) const
{
    const JSONValue& value = m_Document->Value();
    uint64_t bits;
    if (m_Document->Top().metaFlags & kMetaHexadecimal)
    {
        if (!value.IsString() || value.GetStringLength() < 2 * sizeof(bits))
            return;
        core::HexToBytes(value.GetString(), sizeof(bits), &bits);
    }
    else if (value.IsString())
    {
        bits = isSigned ? core::StringToInt64(TextOf(value)) : core::StringToUInt64(TextOf(value));
    }
    else if (isSigned ? value.IsInt64() : value.IsUint64())
    {
        bits = isSigned ? value.GetInt64() : value.GetUint64();
    }
    else if (value.IsNumber())
    {
        constexpr double kTwoTo32 = 4294967296.0;
        constexpr double kTwoTo64 = kTwoTo32 * kTwoTo32;
        // An unsigned field wraps small numbers at 32 bits: -1 becomes 4294967295. Larger ones use
        // all 64 bits and stop at UINT64_MAX.
        const double number = value.GetDouble();
        if (isSigned)
            bits = Truncate(number);
        else if (number < kTwoTo32)
            bits = uint32_t(Truncate(number)); // negative ones included
        else
            bits = number < kTwoTo64 ? uint64_t(number) : UINT64_MAX;
    }
    else
    {
        // Returning early leaves the field as it was, whereas GetInteger would give 0.
        return;
    }
    memcpy(data, &bits, sizeof(bits));
}

void JSONRead::TransferStringData(core::string& data)
{
    const JSONValue& value = m_Document->Value();
    char number[400]; // the largest double has 309 digits before the point
    if (value.IsString())
        return void(data = TextOf(value));
    if (value.IsBool())
        return void(data = value.IsTrue() ? "true" : "false");

    // Numbers that are not whole get six digits behind the point: 0.5 becomes "0.500000". Null,
    // arrays and objects make the text empty.
    if (value.IsInt64())
        snprintf(number, sizeof(number), "%lli", static_cast<long long>(value.GetInt64()));
    else if (value.IsUint64())
        snprintf(number, sizeof(number), "%llu", static_cast<unsigned long long>(value.GetUint64()));
    else if (value.IsDouble())
        snprintf(number, sizeof(number), "%f", value.GetDouble());
    else
        number[0] = '\0';
    data = number;
}
