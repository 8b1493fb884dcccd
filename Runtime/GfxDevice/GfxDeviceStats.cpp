/*
 * Counts draws and buffer uploads over a frame, and at its end passes the sums to the profiler and
 * keeps a copy for display. The counting functions add to the calling thread's own counters if
 * SetThreadCounters has set some, and otherwise to m_Counters. EndFrame takes and zeroes
 * m_Counters, publishes them, and stores them with the frame's times in m_LastFrame. That struct
 * is shared with SetScreenParams and GetLastFrame, so m_LastFrameLock guards it.
 */
#include "Runtime/GfxDevice/GfxDeviceStats.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Profiler/ProfilerManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

GfxDeviceStats g_GfxDeviceStats;

namespace
{
// Like the getters below, it both stores the value through the pointer and returns it.
uint64_t GetVisibleSkinnedMeshes(uint64_t* value)
{
    return *value = GetVisibleSkinnedMeshRendererCount();
}
uint64_t GetUsedBuffers(uint64_t* value)
{
    // There may be no device, and the count is then 0.
    const GfxDevice* device = GetRealGfxDevice();
    return *value = device ? device->GetBufferCount() : 0;
}
uint64_t GetUsedBufferBytes(uint64_t* value)
{
    const GfxDevice* device = GetRealGfxDevice();
    return *value = device ? device->GetBufferMemory() : 0;
}
uint64_t GetVideoMemory(uint64_t* value)
{
    // Rounds to whole megabytes before turning them into bytes: 1023.7 becomes 1024, and shifted
    // by 20 that is 1073741824. The 64-bit cast comes before the shift, so 4096 MB and more still
    // fit.
    return *value = uint64_t(std::floor(GetGraphicsCaps().m_VideoMemoryMB + 0.5F)) << 20;
}

constexpr uint16_t kDetail = kMarkerInPlayer | kMarkerBit12;
// A row has either a counter, whose value EndFrame stores, or a getter that supplies the value.
// The row's index is also its index in m_ProfilerCounters.
constexpr struct
{
    const char* name;
    uint8_t valueSize;
    uint8_t unit;
    uint16_t markerFlags;
    int64_t GfxDeviceCounters::*counter;
    ProfilerCounter::Getter getter = nullptr;
} kCounters[] = {
    {"Batches Count", 4, kProfilerCount, kMarkerInPlayer, &GfxDeviceCounters::batches},
    {"Draw Calls Count", 4, kProfilerCount, kMarkerInPlayer, &GfxDeviceCounters::drawCalls},
    {"Triangles Count", 8, kProfilerCount, kMarkerInPlayer, &GfxDeviceCounters::triangles},
    {"Vertices Count", 8, kProfilerCount, kMarkerInPlayer, &GfxDeviceCounters::vertices},
    {"SetPass Calls Count", 4, kProfilerCount, kMarkerInPlayer, &GfxDeviceCounters::setPassCalls},
    {"Shadow Casters Count", 4, kProfilerCount, kMarkerInPlayer, &GfxDeviceCounters::shadowCasters},
    {"Visible Skinned Meshes Count", 4, kProfilerCount, kDetail, nullptr, &GetVisibleSkinnedMeshes},
    {"Render Textures Changes Count", 4, kProfilerCount, kDetail, &GfxDeviceCounters::renderTextureChanges},
    {"Used Buffers Count", 4, kProfilerCount, kDetail, nullptr, &GetUsedBuffers},
    {"Used Buffers Bytes", 8, kProfilerBytes, kDetail, nullptr, &GetUsedBufferBytes},
    {"Vertex Buffer Upload In Frame Count", 4, kProfilerCount, kDetail, &GfxDeviceCounters::vertexBufferUploads},
    {"Vertex Buffer Upload In Frame Bytes", 8, kProfilerBytes, kDetail, &GfxDeviceCounters::vertexBufferUploadBytes},
    {"Index Buffer Upload In Frame Count", 4, kProfilerCount, kDetail, &GfxDeviceCounters::indexBufferUploads},
    {"Index Buffer Upload In Frame Bytes", 8, kProfilerBytes, kDetail, &GfxDeviceCounters::indexBufferUploadBytes},
    {"Video Memory Bytes", 8, kProfilerBytes, kDetail, nullptr, &GetVideoMemory},
};
static_assert(std::size(kCounters) == GfxDeviceStats::kProfilerCounterCount);
} // namespace

void GfxDeviceStats::CreateProfilerCounters()
{
    ProfilerManager* profiler = ProfilerManager::Get();
    // Without a profiler the loop does not run at all, and EndFrame skips the entries that are
    // null.
    for (size_t i = 0; profiler && i < std::size(kCounters); ++i)
        m_ProfilerCounters[i] = profiler->GetCounters().Create(
            {.name = kCounters[i].name,
             .category = kProfilerRender,
             .markerFlags = kCounters[i].markerFlags,
             .dataType = uint8_t(kCounters[i].valueSize == 4 ? kProfilerInt32 : kProfilerInt64),
             .unit = kCounters[i].unit,
             .valueSize = kCounters[i].valueSize,
             .flags = uint16_t(kCounters[i].getter ? kCounterGetter : 0),
             .getter = kCounters[i].getter});
}

void GfxDeviceStats::ResetFrame()
{
    m_FrameDeltaTime = 0.0;
    m_TimedSectionTime = 0.0;
    m_Counters.Take();
}

void GfxDeviceStats::BeginTimedSection()
{
    // Subtracting the start and adding the end sums up several sections without a variable for the
    // start. Sections from 10.0 to 10.2 and from 10.5 to 10.6 give -10.0, 0.2, -10.3 and at last
    // 0.3. The value makes sense only when each begin has had its end.
    m_TimedSectionTime -= GetTimeSinceStartup();
}

void GfxDeviceStats::EndTimedSection()
{
    m_TimedSectionTime += GetTimeSinceStartup();
}

void GfxDeviceStats::EndFrame()
{
    const GfxDeviceCounters counters = m_Counters.Take();
    for (size_t i = 0; i < std::size(kCounters); ++i)
    {
        ProfilerCounter* counter = m_ProfilerCounters[i];
        if (!counter)
            continue;
        // Rows with a getter have no member to store, but are flushed like the others.
        if (kCounters[i].counter)
            std::atomic_ref(counter->value).store(counters.*kCounters[i].counter, std::memory_order_relaxed);
        counter->Flush();
    }
    const double now = GetTimeSinceStartup();
    // The first frame has no earlier end to measure from, so its time stays 0.
    if (m_LastFrameEndTime != 0.0)
        m_FrameDeltaTime = now - m_LastFrameEndTime;
    m_LastFrameEndTime = now;
    // A frame without draw calls leaves the counters and times of the last one that drew.
    if (counters.drawCalls >= 1)
    {
        const Mutex::AutoLock lock(m_LastFrameLock);
        m_LastFrame.counters = counters;
        m_LastFrame.frameTime = float(m_FrameDeltaTime);
        m_LastFrame.timedSectionTime = float(m_TimedSectionTime);
    }
    // Must come after the copy above, as it zeroes both times.
    ResetFrame();
}

GfxDeviceStats::LastFrame GfxDeviceStats::GetLastFrame() const
{
    const Mutex::AutoLock lock(m_LastFrameLock);
    return m_LastFrame;
}

static thread_local GfxDeviceCounters* t_Counters = nullptr;

// Returns the former pointer, so a caller can put it back when done. The counters are not owned
// here and must live for as long as they are set.
GfxDeviceCounters* GfxDeviceStats::SetThreadCounters(GfxDeviceCounters* counters)
{
    return std::exchange(t_Counters, counters);
}

static constexpr int64_t GfxDeviceCounters::*kAllCounters[] = {
    &GfxDeviceCounters::batches,
    &GfxDeviceCounters::drawCalls,
    &GfxDeviceCounters::triangles,
    &GfxDeviceCounters::vertices,
    &GfxDeviceCounters::setPassCalls,
    &GfxDeviceCounters::shadowCasters,
    &GfxDeviceCounters::renderTextureChanges,
    &GfxDeviceCounters::vertexBufferUploads,
    &GfxDeviceCounters::vertexBufferUploadBytes,
    &GfxDeviceCounters::indexBufferUploads,
    &GfxDeviceCounters::indexBufferUploadBytes,
};
// Catches a counter that was added to the struct but not to the list, where a member pointer takes
// 8 bytes as an int64_t does: 11 entries match 88 bytes.
static_assert(sizeof(kAllCounters) == sizeof(GfxDeviceCounters));

GfxDeviceCounters& GfxDeviceCounters::operator+=(const GfxDeviceCounters& other)
{
    for (const auto counter : kAllCounters)
        this->*counter += other.*counter;
    return *this;
}

GfxDeviceCounters GfxDeviceCounters::Take()
{
    GfxDeviceCounters taken;
    for (const auto counter : kAllCounters)
        taken.*counter = std::atomic_ref(this->*counter).exchange(0, std::memory_order_relaxed);
    return taken;
}

void GfxDeviceStats::CountBufferUpload(const GfxBufferDesc& buffer, size_t size)
{
    GfxDeviceCounters& counters = t_Counters ? *t_Counters : m_Counters;
    // The two tests are independent, so a buffer that is both vertex and index buffer counts in
    // both.
    if (buffer.target & kGfxBufferVertex)
    {
        ++counters.vertexBufferUploads;
        counters.vertexBufferUploadBytes += int64_t(size);
    }
    if (buffer.target & kGfxBufferIndex)
    {
        ++counters.indexBufferUploads;
        counters.indexBufferUploadBytes += int64_t(size);
    }
}

void GfxDeviceStats::SetScreenParams(uint32_t width, uint32_t height, const int32_t (&bytesPerPixel)[3])
{
    const Mutex::AutoLock lock(m_LastFrameLock);
    m_LastFrame.screenWidth = width;
    m_LastFrame.screenHeight = height;
    uint64_t pixelBytes = 0;
    for (int i = 0; i < 3; ++i)
    {
        // A negative entry keeps the former value. With {4, -1, 0} and 8 stored in the middle, a
        // pixel takes 12 bytes, which makes 24883200 for a screen of 1920 by 1080.
        if (bytesPerPixel[i] >= 0)
            m_LastFrame.screenBytesPerPixel[i] = bytesPerPixel[i];
        pixelBytes += m_LastFrame.screenBytesPerPixel[i];
    }
    m_LastFrame.screenBytes = pixelBytes * width * height;
}

/// How many primitives so many vertices or indices make.
static uint64_t CountPrimitives(GfxPrimitiveType topology, uint32_t count)
{
    switch (topology)
    {
    case kPrimitiveTriangles:
        return count / 3;
    case kPrimitiveTriangleStrip:
        return count < 2 ? 0 : count - 2;
    case kPrimitiveQuads:
        // A quad counts as two triangles, and clearing the lowest bit drops an unfinished one: 8
        // vertices give 4, while 6 give 3 and then 2.
        return count / 2 & ~1u;
    case kPrimitiveLines:
        return count / 2;
    case kPrimitiveLineStrip:
        return count == 0 ? 0 : count - 1;
    case kPrimitivePoints:
        return count;
    default:
        return 0;
    }
}

void GfxDeviceStats::CountDraw(GfxPrimitiveType topology, uint32_t elementCount, uint32_t vertexCount,
                               uint32_t instanceCount, bool isNewBatch)
{
    GfxDeviceCounters& counters = t_Counters ? *t_Counters : m_Counters;
    const uint64_t primitives = CountPrimitives(topology, elementCount) * instanceCount;
    ++counters.drawCalls;
    counters.batches += isNewBatch ? 1 : 0;
    counters.triangles += int64_t(primitives);
    // Takes the smaller of two bounds. A cube with 36 indices and 24 vertices counts 24, while 6
    // indices into a mesh of 10000 vertices count 6. The cast makes the product 64 bits wide.
    counters.vertices += int64_t(std::min(3 * primitives, uint64_t(vertexCount) * instanceCount));
}
