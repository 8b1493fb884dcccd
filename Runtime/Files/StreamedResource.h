#pragma once

#include "Runtime/Serialize/TransferBase.h"

// These name the place of an object's bulk data: a stretch of a resource file. Without a path the object has none. The
// path can be opened as it stands: reading puts the folder of the object's file in front.

/// Where the data of a texture or a mesh lies.
struct StreamingInfo
{
    uint64_t offset = 0;
    uint32_t size = 0;
    core::string path;

    bool operator==(const StreamingInfo&) const = default;

    static constexpr bool kTakesAnyStoredType = true;
    static const char* GetTypeString() { return "StreamingInfo"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        if (transfer.IsVersionSmallerOrEqual(1))
        {
            uint32_t narrowOffset = uint32_t(offset);
            transfer.Transfer(narrowOffset, "offset");
            offset = narrowOffset;
        }
        else
        {
            transfer.Transfer(offset, "offset");
        }
        transfer.Transfer(size, "size");
        transfer.Transfer(path, "path");
        if (TransferFunction::kIsReading && transfer.GetStreamedDataPrefix() && !path.empty())
            path = core::string(transfer.GetStreamedDataPrefix()) + "/" + path;
    }
};

enum class FileSize : uint64_t
{
};
template <>
struct SerializeTraits<FileSize> : BasicSerializeTraits<FileSize>
{
    static const char* GetTypeString() { return CommonTypeTreeString("FileSize"); }
};

/// Where the data of an audio or a video clip lies.
struct StreamedResource
{
    core::string m_Source;
    FileSize m_Offset{};
    uint64_t m_Size = 0;

    bool operator==(const StreamedResource&) const = default;

    static const char* GetTypeString() { return "StreamedResource"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Source, "m_Source", kMetaHidden);
        if (TransferFunction::kIsReading && transfer.GetStreamedDataPrefix())
            m_Source = core::string(transfer.GetStreamedDataPrefix()) + "/" + m_Source;
        transfer.Transfer(m_Offset, "m_Offset", kMetaHidden);
        transfer.Transfer(m_Size, "m_Size", kMetaHidden);
    }
};
