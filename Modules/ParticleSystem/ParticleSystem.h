#pragma once

#include "Modules/ParticleSystem/ParticleBuffer.h"
#include "Modules/ParticleSystem/ParticleSystemMainSettings.h"
#include "Modules/ParticleSystem/ParticleSystemModules.h"
#include "Modules/ParticleSystem/ParticleSystemRuntimeState.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Jobs/JobFence.h"

#include <optional>
#include <span>

class ParticleSystemRenderer;
struct ParticleEmissionParameters;
struct ParticleRecord;
struct TransformAccess;

/// The data that the renderer's geometry jobs read. They have references of their own, and may end after the component.
class ParticleSystemData final : public SharedObject
{
public:
    explicit ParticleSystemData(MemLabelId label) : SharedObject(label) {}

    ParticleBuffer particles;
    ParticleSystemModules modules;
};

/// Emits particles, moves them, and lets them die. The ParticleSystemRenderer beside it draws them.
///
///     system.Play(true);
///     ...
///     system.SyncJobs();                        // the update of this frame may still be running
///     const size_t count = system.GetParticles().GetCount();
///
/// Once a frame all systems that have something to do get a job, which runs beside the scripts. During that time the
/// particles, the state and the modules belong to the job: call SyncJobs before you read or change them on the main
/// thread. The descriptions below assume that.
class ParticleSystem final : public Component
{
    DECLARE_NATIVE_CLASS(ParticleSystem, Component, 198)
    DECLARE_OBJECT_TRANSFER()

public:
    static void InitializeClass();
    static void CleanupClass();

    ParticleSystem(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    /// Gives the system default settings, and a renderer if there is none. The particles stay.
    void ResetFromComponents() override;
    void Deactivate(DeactivateOperation operation) override;

    ParticleSystemMainSettings& GetMainSettings() { return m_MainSettings; }
    ParticleSystemRuntimeState& GetState()
    {
        AssertSynced(m_Schedule.fence);
        return m_State;
    }
    ParticleBuffer& GetParticles()
    {
        AssertSynced(m_Schedule.fence);
        return m_Data->particles;
    }
    /// The modules. The job changes no settings, so they may be read meanwhile. Call PrepareChange before you change
    /// them.
    ParticleSystemModules& GetModules() { return m_Data->modules; }
    SharedObjectRef<ParticleSystemData> ShareData() const { return SharedObjectRef<ParticleSystemData>(m_Data); }
    ParticleSystemRenderer* FindRenderer() const;

    // --- Jobs ---

    /// Ends the system's job, and tells scripts what has happened in it: they may do anything then, except destroy
    /// systems at once. With `waitForRendering`, it also waits for the last frame's geometry jobs, which may still read
    /// particles that are to be written.
    void SyncJobs(bool waitForRendering = false);
    static constexpr bool kWaitForRendering = true;
    /// Waits for the job, but tells scripts nothing. What it has done to bodies counts from here on.
    void AwaitJob();
    /// The last job that works on the particles. Scripts add jobs of their own behind it.
    const JobFence& GetLastJob() const { return m_Schedule.fence; }
    void SetLastJob(const JobFence& fence) { m_Schedule.fence = fence; }
    /// The struct by which jobs of scripts find the system. It begins as a list does, so that several threads can share
    /// the particles.
    struct ScriptJobList
    {
        ParticleSystem* system;
        int32_t particleCount = 0; ///< once the last job is done
    };
    ScriptJobList& GetScriptJobList();
    /// Tells scripts' jobs how many particles there are. Call it in a job, or when none runs: a job may begin before
    /// the main thread has its fence, so that nobody looks at that here.
    void UpdateScriptJobList() { m_ScriptJobList.particleCount = int32_t(m_Data->particles.GetCount()); }
    /// Called before scripts change settings. Ends the job, and has those who follow changes hear of it.
    void PrepareChange(bool waitForRendering = false);
    /// Called when a script has changed the system. From now on, time that it misses is made up for step by step, since
    /// making up for it at once would give another result.
    void MarkScriptModified();

    // --- Where the emitter is ---

    /// The object whose transform is the emitter's.
    enum class TransformSource
    {
        kOwn,
        kShape, ///< the object that has the mesh or the sprite
        kCustomSpace
    };
    TransformSource GetTransformSource() const;
    /// Takes over the present transforms.
    void UpdateEmitterTransforms();
    /// Like UpdateEmitterTransforms, but for when only the system's own transform has moved. Any thread may call it.
    void UpdateEmitterTransforms(const TransformAccess& own);
    /// Looks for the body that carries the emitter, and measures it.
    void UpdateEmitterBodyVelocity();
    void ForgetBody()
    {
        m_State.bodyKind = ParticleSystemBodyKind::kUnknown;
        m_State.bodyInstanceID = 0;
    }

    // --- What the particles need ---

    /// Makes sure that the buffer has all arrays that the settings ask for.
    void EnsureParticleAttributes();
    /// Computes the box around everything that particles draw, in their space.
    void UpdateBounds();
    /// Does the same within an update, with what is known of the renderer.
    void UpdateBoundsInJob();
    void RefreshRendererInfo();

    // --- Playing ---

    enum SimulateFlags : uint32_t
    {
        kSimulateFixedSteps = 1,
        kSimulateRestart = 2,
        kSimulateFromScript = 4 ///< start delays count
    };

    /// Starts the system. A prewarmed one begins as if it had been running, if that is allowed.
    void Play(bool allowPrewarm);
    /// Takes the system that many seconds further at once, and leaves it paused.
    void Simulate(uint32_t flags, float time);
    /// Lets the system play for particles that come from elsewhere: it emits nothing by itself.
    void EnsurePlayingForEmission();
    /// Ends the emission; the next one starts over. Particles live on.
    void StopEmitting();
    /// Removes the particles of this system alone. Emission goes on.
    void Clear();
    /// Whether nothing will come any more: the system has stopped, or would have by now if somebody had looked.
    bool IsFinished() const;
    /// The clock in seconds by which the system tells how long it was out of sight. It stands while the game does, so
    /// that nothing is missed then.
    double GetClock() const;
    /// Whether the system plays, waits, or has particles.
    bool IsAlive() const;
    /// Whether it emits by itself.
    bool IsEmitting() const;
    /// Whether another system drives it in this frame.
    bool IsSubEmitter() const;
    AABB GetWorldBounds() const;
    /// Computes whether missed time can be made up for at once, instead of step by step.
    bool ComputeProceduralSupported() const;
    /// Makes each start different, or all of them alike, as the settings say. This includes the sub-emitters.
    void ResetSeeds();
    /// Finds out for how long the system must be simulated to be where it would be at that time, and sets its own time
    /// accordingly. Returns nothing when it would have ended, or when time is too coarse for that.
    std::optional<float> CalculateFastForward(float targetTime);
    /// Does what the settings ask for at the end. Called once the system and those below it have ended.
    void PerformStopAction();

    // --- What scripts ask of an effect: this system, those that it emits into, and all below it if `withChildren`
    // says so. ---

    void SimulateHierarchy(bool withChildren, uint32_t flags, float time);
    void PlayHierarchy(bool withChildren = true);
    void PauseHierarchy(bool withChildren);
    /// Stops the system. With `clears`, its particles go, and otherwise they live on.
    void StopHierarchy(bool withChildren, bool clears);
    void ClearHierarchy(bool withChildren);
    bool IsAliveHierarchy(bool withChildren);

    float EvaluateStartDelay() const;
    /// Sets the time within the loop. Longer times lie in later loops.
    void SetTime(float time);
    /// The time since the start, with the delay.
    float GetTotalTime() const;
    /// Sets whether the effect plays by itself. This also changes the systems below that hang together with it.
    void SetPlayOnAwake(bool playOnAwake);
    /// Sets the culling mode. A system that may not rest any more wakes at once.
    void SetCullingMode(ParticleSystemCullingMode mode);
    /// Sets whether the system ignores the time scale. The time for which it has been out of sight stays the same.
    void SetUseUnscaledTime(bool useUnscaledTime);

    // --- Particles from scripts. The caller has waited for rendering, too ---

    /// Emits particles as the settings say, as if they had come at this moment.
    void Emit(int32_t count);
    void EmitWithParameters(const ParticleEmissionParameters& parameters, int32_t count);
    /// Emits a particle. Its remaining lifetime is brought within the whole one, and without any nothing happens.
    void EmitParticle(ParticleRecord& particle);
    /// Replaces all particles from `first` on. Dead ones go at once. The lifetimes of the records may change.
    void SetParticles(std::span<ParticleRecord> particles, size_t first);
    /// Copies as many particles as there is room for, from `first` on.
    void GetParticles(std::span<ParticleRecord> particles, size_t first);
    /// Triggers a sub-emitter at the given particles. An empty list stands for all of the system's own.
    void TriggerSubEmitter(int32_t subEmitter, std::span<const ParticleRecord> particles);

    // --- Out of sight ---

    void OnBecameInvisible();
    void OnBecameVisible();

private:
    friend class ParticleSystemManager;

    /// The manager's notes about a system.
    struct Schedule
    {
        int32_t activeIndex = -1;
        uint32_t markNumber = 0; // the last search for sub-emitters that has visited the system
        size_t updateIndex = 0;  // the place of its update among those being scheduled
        bool isFollower = false; // whether the manager lists it among those that follow other objects
        bool isJobPending = false;
        JobFence fence; // of the last job that touches the particles: its own, or that of a system that emits into it
        CollisionModule::Quality collisionQuality = CollisionModule::Quality::kHigh;
        int32_t framesToCollision = 0;
        int32_t collisionBudget = 0;
    };

    ~ParticleSystem() override;

    void ApplyColliderForces();
    void FinishUpdate();
    void SendEventMessages();
    void SendCollisionMessages();
    void SetTransformInterests(bool interested);
    void SimulateImmediate(uint32_t contextFlags, float time);
    void Pause();
    bool IsFull() const;
    void EnsureRecordAttributes(std::span<const ParticleRecord> particles);
    void UpdateSizesFromScript(size_t first);
    void UpdateSubEmitterBounds();
    size_t EstimateMaxParticles() const;
    float GetMaxLifetime() const;
    float GetMaxSubEmitterLifetime(float parentLifetime, int depth = 0) const;
    /// How long it emits until as many particles die as are born, sub-emitters included.
    float GetTimeToFill() const;

    bool HasEndedWhileCulled() const;
    /// Ends a culled system whose last particle would be dead by now, before it begins again.
    void EndIfOverWhileCulled();
    /// Forgets the changes of scripts. It doesn't while particles are left: settings alone don't tell where those are.
    void ForgetChanges();
    void ResetOwnSeeds();
    void EnsureRenderer();
    MinMaxAABB CalculateParticleBounds() const;
    MinMaxAABB EstimateBounds() const;
    float GetScaleOfSizes() const;
    float GetSizeMargin() const;
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);
    void UpdateEmitterTransforms(TransformSource source, const TransformAccess& own, const TransformAccess& other);

    ParticleSystemData* m_Data;
    ParticleSystemMainSettings m_MainSettings;
    ParticleSystemRuntimeState m_State;
    Schedule m_Schedule;
    ScriptJobList m_ScriptJobList = {this};
};
