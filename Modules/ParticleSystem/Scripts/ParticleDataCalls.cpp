/*
 * Moves particle data between scripts and a system's particle buffer: whole particles, custom data
 * streams, trails, and the raw array addresses that script jobs work on. Calls that read wait with
 * SyncJobs(), and calls that write wait with kWaitForRendering as well, before they touch the
 * buffer or rely on its particle count. Sizes, offsets and stream numbers arrive as signed
 * integers, so they are checked or clamped before they become unsigned. The static object at the
 * end binds all of this by name, along with calls that enable optional attributes and set limits
 * for geometry memory.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/Playback/PlaybackState.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Runtime/Jobs/ScriptJobs/ScriptJobs.h"
#include "Runtime/Math/Vector4f.h"

namespace
{
#define CALL PARTICLE_SYSTEM "::"

// Gives out the buffer for writing, after the wait that writing needs. The calls that enable
// attributes go through here, as enabling one changes the buffer.
ParticleBuffer& EditParticles(ParticleSystem& system)
{
    system.SyncJobs(ParticleSystem::kWaitForRendering);
    return system.GetParticles();
}

// --- Whole particles ---

/// Copies particles to a script. A negative size stands for the whole array. Returns how many there were.
int32_t GetParticles(ParticleSystem& system, std::span<ParticleRecord> particles, int32_t size, int32_t offset,
                     ScriptingExceptionPtr* exception)
{
    system.SyncJobs();
    const auto count = int32_t(system.GetParticles().GetCount());
    // This has to come before the check of the offset: with no particles even offset 0 would count
    // as out of range, and reading from an empty system would raise an exception instead of
    // returning 0.
    if (count == 0)
        return 0;
    if (offset < 0 || offset >= count)
    {
        *exception =
            CreateArgumentException("ParticleSystem.GetParticles() offset is outside the valid range of active "
                                    "particles: %d (particle count: %d)",
                                    offset, count);
        return 0;
    }
    // Three limits apply: the requested size, the length of the span, and the particles left after
    // the offset. With 10 particles, offset 7, a span of 5 and size -1, wanted is 5 and found is
    // 3, so 3 records are written and the rest of the span stays untouched.
    const size_t wanted = size < 0 ? particles.size() : std::min(particles.size(), size_t(size));
    const size_t found = std::min(wanted, size_t(count - offset));
    system.GetParticles(particles.first(found), size_t(offset));
    return int32_t(found);
}

void SetParticles(ParticleSystem& system, std::span<ParticleRecord> particles, int32_t size, int32_t offset,
                  ScriptingExceptionPtr* exception)
{
    system.SyncJobs(ParticleSystem::kWaitForRendering);
    // Unlike in GetParticles, an offset equal to the count is allowed, so records can be put right
    // behind the last particle, or into an empty system at 0. The test for negative values comes
    // first because the cast would turn them into huge numbers.
    if (offset < 0 || size_t(offset) > system.GetParticles().GetCount())
    {
        *exception = CreateArgumentException(
            "ParticleSystem.SetParticles() offset is outside the valid range of supplied particle data: %d", offset);
        return;
    }
    // A negative size or one beyond the span means the whole span. For a span of 10, size 4 gives
    // 4 records, while -1 and 12 both give 10. Size 0 is a part too and passes on no records.
    const bool isPart = size >= 0 && size_t(size) <= particles.size();
    system.SetParticles(particles.first(isPart ? size_t(size) : particles.size()), size_t(offset));
}

int32_t GetParticlesWithArray(ParticleSystem& self, Required<std::span<ParticleRecord>, "particles"> particles,
                              int32_t size, int32_t offset, ScriptingExceptionPtr* exception)
{
    return GetParticles(self, particles, size, offset, exception);
}

int32_t GetParticlesWithNativeArray(ParticleSystem& self, void* particles, int32_t length, int32_t size, int32_t offset,
                                    ScriptingExceptionPtr* exception)
{
    // A negative length becomes 0 before the cast; as a size_t it would turn into an enormous span
    // over the script's memory.
    return GetParticles(self, {static_cast<ParticleRecord*>(particles), size_t(std::max(length, 0))}, size, offset,
                        exception);
}

void SetParticlesWithNativeArray(ParticleSystem& self, void* particles, int32_t length, int32_t size, int32_t offset,
                                 ScriptingExceptionPtr* exception)
{
    SetParticles(self, {static_cast<ParticleRecord*>(particles), size_t(std::max(length, 0))}, size, offset, exception);
}

void BindParticles()
{
    BindInternalCall<&GetParticlesWithArray>(CALL "GetParticles");
    BindInternalCall<&GetParticlesWithNativeArray>(CALL "GetParticlesWithNativeArray");
    BindInternalCall(CALL "SetParticles",
                     [](ParticleSystem& self, std::span<ParticleRecord> particles, int32_t size, int32_t offset,
                        ScriptingExceptionPtr* exception) { SetParticles(self, particles, size, offset, exception); });
    BindInternalCall<&SetParticlesWithNativeArray>(CALL "SetParticlesWithNativeArray");
}

// --- Custom data ---

using CustomDataList = ListResults<Vector4f, "customData">;

bool CheckStream(int32_t stream, ScriptingExceptionPtr* exception)
{
    constexpr int32_t kLast = ParticleBuffer::kCustomDataStreams - 1;
    // One comparison covers both ends, since a negative stream turns into a large unsigned number:
    // -1 becomes 4294967295 and fails like any stream above the last. On failure the exception is
    // set, and the caller must return without using the index.
    if (uint32_t(stream) <= uint32_t(kLast))
        return true;
    *exception = CreateIndexOutOfRangeException("streamIndex (%d) is out of range (0-%d)", stream, kLast);
    return false;
}

int32_t GetCustomData(ParticleSystem& system, CustomDataList list, int32_t stream, ScriptingExceptionPtr* exception)
{
    if (!CheckStream(stream, exception))
        return 0;
    system.SyncJobs();
    const ParticleBuffer& particles = system.GetParticles();
    // There is one value for each particle even if the stream is not in use. The loop then ends
    // before its first step and the zeros remain, so the stream's arrays are not read.
    dynamic_array<Vector4f> found(particles.GetCount(), Vector4f(0, 0, 0, 0), kMemTempAlloc);
    const ParticleBuffer::CustomData& data = particles.customData[stream];
    for (size_t i = 0; i < found.size() && particles.hasCustomData[stream]; ++i)
        found[i] = {data.x[i], data.y[i], data.z[i], data.w[i]};
    return list.Fill(found);
}

void SetCustomData(ParticleSystem& system, CustomDataList list, int32_t stream, ScriptingExceptionPtr* exception)
{
    if (!CheckStream(stream, exception))
        return;
    system.SyncJobs(ParticleSystem::kWaitForRendering);
    ParticleBuffer& particles = system.GetParticles();
    const std::span<const Vector4f> values = list.GetElements();
    // This check precedes EnableCustomData, so a list that is too long raises the exception and
    // leaves the stream as it was. A shorter list is accepted: 3 values for 10 particles write the
    // first 3, and this loop does not touch the other 7.
    if (values.size() > particles.GetCount())
    {
        *exception = CreateIndexOutOfRangeException(
            "The custom data array is larger than the number of particles. This can happen when calling SetParticles "
            "before SetCustomParticleData, because SetParticles can kill particles that have no remaining lifetime");
        return;
    }
    // Arrays of a stream that is out of use may be too short, so the stream is enabled before
    // anything is written to them.
    particles.EnableCustomData(stream);
    ParticleBuffer::CustomData& data = particles.customData[stream];
    for (size_t i = 0; i < values.size(); ++i)
    {
        data.x[i] = values[i].x;
        data.y[i] = values[i].y;
        data.z[i] = values[i].z;
        data.w[i] = values[i].w;
    }
}

// --- Trails ---

struct ScriptingTrails
{
    // Gives null when all five lists exist, and otherwise the exception to raise. The two numbers
    // are not checked, since GetTrails writes them itself.
    ScriptingExceptionPtr CheckForScript() const
    {
        return points && newest && oldest && counts && lengths
                   ? nullptr
                   : CreateNullReferenceExceptionFormat("ParticleSystem.TrailData has not been initialized");
    }

    ScriptingObjectPtr points; // all of them lists
    ScriptingObjectPtr newest;
    ScriptingObjectPtr oldest;
    ScriptingObjectPtr counts;
    ScriptingObjectPtr lengths;
    int32_t slotCount;
    int32_t ringLength;
};
static_assert(sizeof(ScriptingTrails) == 48);

void GetTrails(ParticleSystem& system, ScriptingTrails& data)
{
    // With trails turned off the call returns before it writes anything, so the script's lists and
    // numbers keep what they held.
    if (!system.GetModules().trail.enabled)
        return;
    system.SyncJobs();
    const ParticleTrails& trails = system.GetParticles().trails;
    dynamic_array<int32_t> newest(kMemTempAlloc), oldest(kMemTempAlloc), counts(kMemTempAlloc);
    dynamic_array<float> lengths(kMemTempAlloc);
    const uint32_t ringLength = trails.GetRingLength();
    for (const ParticleTrail& trail : trails.GetTrails())
    {
        // A trail's points lie in a ring, so the newest may have a lower index than the oldest.
        // With a ring of 8, start 6 and count 3, the points are at 6, 7 and 0, and (6 + 3 + 8 - 1)
        // % 8 gives 0. Adding the ring length before subtracting 1 keeps the unsigned sum from
        // falling below zero for an empty trail that starts at 0.
        newest.push_back(int32_t((trail.start + trail.count + ringLength - 1) % ringLength));
        oldest.push_back(int32_t(trail.start));
        counts.push_back(int32_t(trail.count));
        lengths.push_back(trail.length);
    }
    ListResults<ParticleTrailPoint, "points">{data.points}.Fill(trails.GetPoints());
    ListResults<int32_t, "newest">{data.newest}.Fill(newest);
    ListResults<int32_t, "oldest">{data.oldest}.Fill(oldest);
    ListResults<int32_t, "counts">{data.counts}.Fill(counts);
    ListResults<float, "lengths">{data.lengths}.Fill(lengths);
    data.slotCount = int32_t(trails.GetSlotCount());
    data.ringLength = int32_t(ringLength);
}

void SetTrails(ParticleSystem& system, const ScriptingTrails& data)
{
    system.SyncJobs(ParticleSystem::kWaitForRendering);
    // The list of newest points is not read, because GetTrails derives it from start, count and
    // ring length. Slot count is ignored as well.
    const auto points = ListResults<ParticleTrailPoint, "points">{data.points}.GetElements();
    const auto oldest = ListResults<int32_t, "oldest">{data.oldest}.GetElements();
    const auto counts = ListResults<int32_t, "counts">{data.counts}.GetElements();
    const auto lengths = ListResults<float, "lengths">{data.lengths}.GetElements();
    ParticleBuffer& particles = system.GetParticles();
    // There is room for at least as many trails as the buffer has capacity for, even if the script
    // supplies fewer. The memory label is the particles' own rather than the temporary one,
    // because both arrays are moved into the buffer and outlive this call.
    dynamic_array<ParticleTrail> trails(std::max(particles.GetCapacity(), oldest.size()), kMemParticles);
    // The three lists belong together by index, so the shortest decides how many trails are read:
    // lengths of 5, 5 and 4 give 4 trails. Negative starts and counts become 0 before they are
    // made unsigned.
    for (size_t i = 0; i < std::min({oldest.size(), counts.size(), lengths.size()}); ++i)
        trails[i] = {uint32_t(std::max(oldest[i], 0)), uint32_t(std::max(counts[i], 0)), lengths[i]};
    dynamic_array<ParticleTrailPoint> copied(points.data(), points.data() + points.size(), kMemParticles);
    // The ring length is at least 1 because GetTrails takes a remainder by it, which must not be
    // by zero.
    particles.trails.Assign(std::move(trails), std::move(copied), uint32_t(std::max(data.ringLength, 1)));

    // Else the module would take the points for those of another space.
    TrailModule& trail = system.GetModules().trail;
    trail.arePointsMoved = trail.worldSpace && !system.GetMainSettings().IsInWorldSpace();
}

// --- Jobs of scripts ---

/// The addresses of all values. Null stands for values that the system doesn't have.
struct ScriptingParticleData
{
    int32_t count;
    // The order of these slots is a contract with the script side and is set by the order of the
    // calls in CopyJobData. Vectors take 18 slots, the four plain values and the mesh index 5,
    // which leaves 8 for custom data: two streams of four components. Another attribute or stream
    // needs a larger array and a new size in the assertion below.
    const void* arrays[31];
};
static_assert(sizeof(ScriptingParticleData) == 256);

void CopyJobData(ParticleSystem& system, ScriptingParticleData& data)
{
    ParticleBuffer& p = system.GetParticles();
    data = {int32_t(p.GetCount()), {}};
    const void** next = data.arrays;
    // Arrays that are out of use may be shorter than the others.
    const auto add = [&next](const auto& array, bool isThere) { *next++ = isThere ? array.data() : nullptr; };
    const auto addVectors = [&](const ParticleVectors& vectors, bool hasX, bool hasY, bool hasZ)
    {
        add(vectors.x, hasX);
        add(vectors.y, hasY);
        add(vectors.z, hasZ);
    };
    addVectors(p.position, true, true, true);
    addVectors(p.velocity, true, true, true);
    addVectors(p.axisOfRotation, p.hasAxisOfRotation, p.hasAxisOfRotation, p.hasAxisOfRotation);
    // Rotation about z is there for all particles, while x and y exist only with 3D rotation.
    // Sizes work the same way around x, which stands alone when the size is uniform.
    addVectors(p.rotation, p.rotation3D, p.rotation3D, true);
    const bool turnsIn3D = p.hasAngularVelocity && p.rotation3D;
    addVectors(p.angularVelocity, turnsIn3D, turnsIn3D, p.hasAngularVelocity);
    addVectors(p.GetSizes(), true, p.size3D, p.size3D);
    add(p.color, true);
    add(p.agePercent, true);
    add(p.invStartLifetime, true);
    add(p.randomSeed, true);
    for (int i = 0; i < ParticleBuffer::kCustomDataStreams; ++i)
        for (const dynamic_array<float>* array :
             {&p.customData[i].x, &p.customData[i].y, &p.customData[i].z, &p.customData[i].w})
            add(*array, p.hasCustomData[i]);
    add(p.meshIndex, p.hasMeshIndex);
}

void SetManagedJobHandle(ParticleSystem& self, const JobFence& job)
{
    self.SetLastJob(job);
    self.MarkScriptModified();
}

void BindJobs()
{
    BindInternalCall(CALL "GetManagedJobData",
                     [](ParticleSystem& self) { return static_cast<void*>(&self.GetScriptJobList()); });
    BindInternalCall(CALL "GetManagedJobHandle_Injected", [](ParticleSystem& self) { return self.GetLastJob(); });
    BindInternalCall<&SetManagedJobHandle>(CALL "SetManagedJobHandle_Injected");
    BindInternalCall<&ScheduleScriptJobWithData>(CALL "ScheduleManagedJob_Injected");
    BindInternalCall(CALL "CopyManagedJobData", [](void* system, ScriptingParticleData& data)
                     { CopyJobData(*static_cast<ParticleSystem*>(system), data); });
}
} // namespace

static const ParticleInternalCalls s_Calls(
    []
    {
        BindParticles();
        BindInternalCall<&GetCustomData>(CALL "GetCustomParticleData");
        BindInternalCall<&SetCustomData>(CALL "SetCustomParticleData");
        BindInternalCall<&GetPlaybackState>(CALL "GetPlaybackState_Injected");
        BindInternalCall<&SetPlaybackState>(CALL "SetPlaybackState_Injected");
        BindInternalCall<&GetTrails>(CALL "GetTrailDataInternal");
        BindInternalCall<&SetTrails>(CALL "SetTrails_Injected");
        BindInternalCall(CALL "AllocateAxisOfRotationAttribute",
                         [](ParticleSystem& self) { EditParticles(self).EnableAxisOfRotation(); });
        BindInternalCall(CALL "AllocateMeshIndexAttribute",
                         [](ParticleSystem& self) { EditParticles(self).EnableMeshIndex(); });
        // There is no exception to fill here, so a stream out of range is ignored, unlike in
        // CheckStream.
        BindInternalCall(CALL "AllocateCustomDataAttribute",
                         [](ParticleSystem& self, int32_t stream)
                         {
                             if (uint32_t(stream) < uint32_t(ParticleBuffer::kCustomDataStreams))
                                 EditParticles(self).EnableCustomData(stream);
                         });
        BindJobs();
        BindInternalCall(CALL "ResetPreMappedBufferMemory",
                         []
                         {
                             // Only the two buffer sizes go back to their defaults. The limits on
                             // the number of buffers, set by the next call, stay.
                             constexpr ParticleGeometryMemory kDefaults;
                             ParticleGeometryMemory& memory = ParticleSystemManager::Get().GetGeometryMemory();
                             memory.vertexBufferSize = kDefaults.vertexBufferSize;
                             memory.indexBufferSize = kDefaults.indexBufferSize;
                         });
        BindInternalCall(CALL "SetMaximumPreMappedBufferCounts",
                         [](int32_t vertexBuffers, int32_t indexBuffers)
                         {
                             constexpr int32_t kMost = 100;
                             ParticleGeometryMemory& memory = ParticleSystemManager::Get().GetGeometryMemory();
                             memory.mostVertexBuffers = std::clamp(vertexBuffers, 0, kMost);
                             memory.mostIndexBuffers = std::clamp(indexBuffers, 0, kMost);
                         });
    });
