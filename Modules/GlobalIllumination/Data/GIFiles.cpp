/*
 * Finds, opens and parses the precomputed files, and frees what was made from them. OpenGIFile
 * turns a folder and a relative path into a file, with a second folder to try for bundles. Four of
 * the kit's objects share ReadObject: magic and version, a fixed part, then blocks whose short
 * headers let unwanted ones be skipped. Visibility data and texel group maps have simpler layouts,
 * a size followed by the values. Stored lengths are checked against the rest of the stream before
 * memory is allocated for them.
 */
#include "Modules/GlobalIllumination/Data/GIFiles.h"

#include "Modules/GlobalIllumination/Data/GIFileStream.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/File.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/AssetBundleModuleInterface.h"

using namespace Enlighten;

// --- Where they lie ---

core::string GetGIFileRelativePath(const Hash128& hash, core::string_ref extension)
{
    const core::string name = Hash128ToString(hash);
    core::string path = AppendPathName(core::string_ref(name).substr(0, 2), name);
    if (!extension.empty())
        (path += '.') += extension;
    return path;
}

const char* GetGIPlatformName(int32_t platform)
{
    static constexpr const char* kNames[] = {"sse", "ref", "sse", "nil", "nil", "nil", "neo"};
    // The table starts at platform -1, hence the offset: -1 gives "sse", 0 gives "ref" and 5 gives
    // "neo", while 6 lies outside and gives "nil".
    return platform >= kGIPlatformOfThisBuild && platform <= 5 ? kNames[platform + 1] : "nil";
}

core::string GetGIFilePath(core::string_ref folder, core::string_ref relativePath)
{
    core::string path = AppendPathName(folder, relativePath);
    return IsAbsoluteFilePath(folder) ? path : ResolvePath(path);
}

bool OpenGIFile(File& file, core::string_ref folder, core::string_ref relativePath, bool quiet)
{
    core::string path = GetGIFilePath(folder, relativePath);
    if (file.Open(path, kFileModeRead))
        return true;
    const AssetBundleModuleInterface* bundles = GetAssetBundleModuleInterface();
    if (bundles && core::BeginsWith(folder, bundles->GetArchivePathPrefix()))
    {
        // Replaces the folder's last two components, so "a/b/c" becomes "a/Lightmaps". If this
        // fails too, the log shows this second path.
        path = GetGIFilePath(AppendPathName(DeleteLastPathNameComponents(folder, 2), "Lightmaps"), relativePath);
        if (file.Open(path, kFileModeRead))
            return true;
    }
    if (!quiet)
        LogError("Failed opening GI file at relative path: '%s'. Absolute path: '%s'.\n",
                 core::string(relativePath).c_str(), path.c_str());
    return false;
}

// --- The kit's objects ---

/// What stands in the file before the bytes of a block. A block without bytes gets no memory.
struct StoredBlock
{
    // The struct is read as raw bytes, so the order and sizes of its fields are the file's layout:
    // 2 + 2 + 4 = 8 bytes.
    uint16_t type;
    uint16_t platform;
    int32_t length;
};

/// Reads a block, or skips it when it isn't wanted.
static bool ReadDataBlock(DataBlock& block, GIFileStream& stream, bool isWanted)
{
    StoredBlock stored;
    // The header is already consumed when GetLeft is asked, so a length that runs past the end
    // fails before anything is allocated. A negative one passes, and counts as zero from here on.
    if (stream.Read(&stored, sizeof(stored), 1) != 1 || int64_t(stored.length) > int64_t(stream.GetLeft()))
        return false;
    const uint64_t length = uint64_t(std::max(stored.length, 0));
    if (!isWanted)
        return stream.Seek(stream.Tell() + length);
    block.type = stored.type;
    block.platform = stored.platform;
    if (length == 0)
        return true;
    block.data = Geo::Allocate(length, DataBlock::kAlignment, "block->m_Length block->GetRequiredAlignment()");
    if (!block.data)
        return false;
    // If the read below fails, the block still owns its memory, and ReadObject releases it
    // together with the object.
    block.length = stored.length;
    return stream.Read(block.data, length, 1) == 1;
}

// ReadObject compares flags with this value, since a bitwise AND with a mask of 0 would give 0.
constexpr uint32_t kAlways = ~0U; // what is read even with an empty mask

/// Reads an object whose blocks have a flag each. The mask tells which blocks are wanted.
template <class T>
static T* ReadObject(GIFileStream& stream, const char* name, uint32_t mask, const uint32_t (&flags)[T::kBlockCount])
{
    constexpr uint32_t kMagic = 0xAD105174;
    const auto fail = [name](const char* reason)
    {
        Geo::ReportError(core::Format("Read%s failed : %s", name, reason).c_str());
        return nullptr;
    };
    // Zeroed, so that a file too short to fill them leaves no random values to compare.
    uint32_t numbers[2] = {}; // magic and version
    stream.Read(numbers, sizeof(numbers), 1);
    if (numbers[0] != kMagic)
        return fail("invalid data format");
    // Another version is refused without a report to the kit, unlike damaged data.
    if (numbers[1] != T::kVersion)
        return nullptr;
    T* object = Geo::New<T>(name);
    if (!object)
        return nullptr;
    bool isSound = stream.Read(object, T::kFixedSize, 1) == 1;
    // The blocks follow one another in the file, so unwanted ones must be stepped over in order as
    // well. The first that fails ends the loop.
    for (size_t i = 0; i < T::kBlockCount && isSound; ++i)
        isSound = ReadDataBlock(object->blocks[i], stream, flags[i] == kAlways || (mask & flags[i]));
    if (isSound)
        return object;
    ReleaseGIObject(object);
    return fail("corrupt data");
}

InputWorkspace* ReadInputWorkspace(GIFileStream& stream, uint32_t mask)
{
    return ReadObject<InputWorkspace>(stream, "InputWorkspace", mask, {kAlways, 2, 8, 16});
}

RadSystemCore* ReadRadSystemCore(GIFileStream& stream, uint32_t mask)
{
    // The flags stand in the order of the blocks. The default mask, 4, reads block 0, which is
    // unconditional, and block 2, and leaves blocks 1 and 3 empty.
    return ReadObject<RadSystemCore>(stream, "RadSystemCore", mask, {kAlways, 8, 4, 1});
}

RadProbeSetCore* ReadRadProbeSetCore(GIFileStream& stream, uint32_t mask)
{
    // No block is unconditional here: a mask of 6 reads blocks 2 and 3, and a mask of 0 just the
    // fixed part.
    return ReadObject<RadProbeSetCore>(stream, "RadProbeSetCore", mask, {1, 8, 2, 4, 16});
}

ClusterAlbedoWorkspaceMaterialData* ReadClusterAlbedoWorkspaceMaterialData(GIFileStream& stream)
{
    return ReadObject<ClusterAlbedoWorkspaceMaterialData>(stream, "ClusterAlbedoWorkspaceMaterialData", kAllGIBlocks,
                                                          {kAlways, kAlways});
}

template <class T>
static void ReleaseObject(T*& object, const char* tag)
{
    if (!object)
        return;
    // The blocks go first, because their pointers lie in the object.
    for (DataBlock& block : object->blocks)
        Geo::Free(block.data, "block->m_DataStart");
    Geo::Delete(object, tag);
    object = nullptr;
}

void ReleaseGIObject(InputWorkspace*& object)
{
    ReleaseObject(object, "InputWorkspace inputWorkspace");
}
void ReleaseGIObject(RadSystemCore*& object)
{
    ReleaseObject(object, "RadSystemCore system");
}
void ReleaseGIObject(RadProbeSetCore*& object)
{
    ReleaseObject(object, "RadProbeSetCore probeSet");
}
void ReleaseGIObject(ClusterAlbedoWorkspaceMaterialData*& object)
{
    ReleaseObject(object, "ClusterAlbedoWorkspaceMaterialData materialData");
}

PrecomputedVisibilityData* ReadVisibilityData(GIFileStream& stream)
{
    uint32_t length = 0;
    if (stream.Read(&length, sizeof(length), 1) != 1 || length > stream.GetLeft())
        return nullptr;
    // One allocation holds the struct and the bytes after it, so a single Geo::Free releases both.
    void* memory = Geo::Allocate(sizeof(PrecomputedVisibilityData) + length, 16, "visLength 16");
    if (!memory)
        return nullptr;
    auto* data = new (memory) PrecomputedVisibilityData;
    data->length = length;
    // Read counts single bytes here, so that a length of 0 succeeds: it returns 0 for an empty
    // request, which equals the length.
    if (stream.Read(data->GetBytes(), 1, length) == length)
        return data;
    Geo::Free(data, "visibilityData");
    return nullptr;
}

// --- The engine's own ---

static uint32_t* AllocateGroups(uint64_t count)
{
    return count > 0 ? static_cast<uint32_t*>(AllocateWithLabel(count * sizeof(uint32_t), 16, kMemGI)) : nullptr;
}

TexelGroupMap* CreateTexelGroupMap(uint32_t width, uint32_t height)
{
    // Widened before multiplying: 65536 x 65536 would become 0 in 32 bits.
    const uint64_t count = uint64_t(width) * height;
    uint32_t* const values = AllocateGroups(count);
    // AllocateGroups returns null both for no texels and for no memory. Only the count tells them
    // apart, and an empty map is a valid one.
    return values || count == 0 ? NewWithLabel<TexelGroupMap>(kMemGI, TexelGroupMap{values, width, height}) : nullptr;
}

bool ReadTexelGroupMap(TexelGroupMap& map, GIFileStream& stream)
{
    uint32_t size[2] = {};
    if (stream.Read(size, sizeof(size), 1) != 1)
        return false;
    const uint64_t count = uint64_t(size[0]) * size[1];
    if (count == 0)
        return true;
    // Dividing what is left, rather than multiplying the count by 4, keeps a huge count from
    // overflowing and passing the check.
    uint32_t* const values = count <= stream.GetLeft() / sizeof(uint32_t) ? AllocateGroups(count) : nullptr;
    if (!values || stream.Read(values, sizeof(uint32_t), count) != count)
    {
        FreeWithLabel(values, kMemGI);
        return false;
    }
    // The old values go only once the new ones are read in full, so a failure leaves the map as it
    // was.
    FreeWithLabel(map.values, kMemGI);
    map = {values, size[0], size[1]};
    return true;
}

void DestroyTexelGroupMap(TexelGroupMap* map)
{
    if (!map)
        return;
    FreeWithLabel(map->values, kMemGI);
    DeleteWithLabel(map, kMemGI);
}
