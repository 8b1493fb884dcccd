#pragma once

#include "Modules/Physics2D/Solver/PhysicsJobOptions2D.h"
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector2f.h"

class PhysicsMaterial2D;

/// When the default scene is stepped. Known to data and scripts by number.
enum SimulationMode2D : int32_t
{
    kSimulate2DInFixedUpdate = 0,
    kSimulate2DInUpdate = 1, ///< once a frame; nothing is interpolated
    kSimulate2DByScript = 2
};

/// The settings of the solver, as people set them: angles are in degrees.
struct Physics2DTuning
{
    /// Calls the function for each number with its highest value, in the order in which they are stored.
    template <class Function>
    void ForEach(const Function& function)
    {
        constexpr float kHighest = 1000000;
        function(velocityThreshold, "m_VelocityThreshold", kHighest);
        function(maxLinearCorrection, "m_MaxLinearCorrection", kHighest);
        function(maxAngularCorrection, "m_MaxAngularCorrection", kHighest);
        function(maxTranslationSpeed, "m_MaxTranslationSpeed", kHighest);
        function(maxRotationSpeed, "m_MaxRotationSpeed", kHighest);
        function(baumgarteScale, "m_BaumgarteScale", kHighest);
        function(baumgarteTimeOfImpactScale, "m_BaumgarteTimeOfImpactScale", kHighest);
        function(timeToSleep, "m_TimeToSleep", kHighest);
        function(linearSleepTolerance, "m_LinearSleepTolerance", kHighest);
        function(angularSleepTolerance, "m_AngularSleepTolerance", kHighest);
        function(defaultContactOffset, "m_DefaultContactOffset", 1.0F);
    }

    float velocityThreshold = 1;
    float maxLinearCorrection = 0.2F;
    float maxAngularCorrection = 8;
    float maxTranslationSpeed = 100;
    float maxRotationSpeed = 360;
    float baumgarteScale = 0.2F;
    float baumgarteTimeOfImpactScale = 0.75F;
    float timeToSleep = 0.5F;
    float linearSleepTolerance = 0.01F;
    float angularSleepTolerance = 2;
    float defaultContactOffset = 0.01F;
};

/// What a project says about its 2D physics.
///
///     if (Physics2DSettings* settings = GetPhysics2DSettings())
///         settings->SetGravity(Vector2f(0, -1.6F));
///
/// Every change counts at once: for the solver, all scenes and what touches in them. Main thread only, and not while a
/// scene is stepped; jobs of a step may read.
class Physics2DSettings final : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(Physics2DSettings, GlobalGameManager, 19)
    DECLARE_OBJECT_TRANSFER()

public:
    static constexpr int32_t kLayerCount = 32;

    Physics2DSettings(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;

    const Vector2f& GetGravity() const { return m_Gravity; }
    void SetGravity(const Vector2f& gravity);
    PPtr<PhysicsMaterial2D> GetDefaultMaterial() const { return m_DefaultMaterial; }

    int32_t GetVelocityIterations() const { return m_VelocityIterations; }
    void SetVelocityIterations(int32_t count); ///< at least 1; the next one, too
    int32_t GetPositionIterations() const { return m_PositionIterations; }
    void SetPositionIterations(int32_t count);
    const Physics2DTuning& GetTuning() const { return m_Tuning; }
    void SetTuning(const Physics2DTuning& tuning);
    const PhysicsJobOptions2D& GetJobOptions() const { return m_JobOptions; }
    void SetJobOptions(const PhysicsJobOptions2D& options);

    SimulationMode2D GetSimulationMode() const { return m_SimulationMode; }
    void SetSimulationMode(SimulationMode2D mode) { Store(m_SimulationMode, mode); }
    bool GetQueriesHitTriggers() const { return m_QueriesHitTriggers; }
    void SetQueriesHitTriggers(bool hit) { Store(m_QueriesHitTriggers, hit); }
    bool GetQueriesStartInColliders() const { return m_QueriesStartInColliders; }
    void SetQueriesStartInColliders(bool start) { Store(m_QueriesStartInColliders, start); }
    bool GetCallbacksOnDisable() const { return m_CallbacksOnDisable; }
    void SetCallbacksOnDisable(bool call) { Store(m_CallbacksOnDisable, call); }
    bool GetReuseCollisionCallbacks() const { return m_ReuseCollisionCallbacks; }
    void SetReuseCollisionCallbacks(bool reuse) { Store(m_ReuseCollisionCallbacks, reuse); }
    bool GetAutoSyncTransforms() const { return m_AutoSyncTransforms; }
    void SetAutoSyncTransforms(bool automatic) { Store(m_AutoSyncTransforms, automatic); }

    // --- Which layers collide. A wrong layer is logged, and changes nothing. ---

    void IgnoreLayerCollision(int32_t layer1, int32_t layer2, bool ignore);
    bool GetIgnoreLayerCollision(int32_t layer1, int32_t layer2) const;
    void SetLayerCollisionMask(int32_t layer, uint32_t mask);
    uint32_t GetLayerCollisionMask(int32_t layer) const; ///< an unknown layer has all of them

private:
    template <class T>
    void Store(T& setting, const T& value)
    {
        setting = value;
        ReportObjectChanged(this);
    }
    void Publish() const;
    void SetLayerPair(int32_t layer1, int32_t layer2, bool collide);
    void RefilterLayers(uint32_t layers);

    PPtr<PhysicsMaterial2D> m_DefaultMaterial;
    Vector2f m_Gravity{0, -9.81F};
    int32_t m_VelocityIterations = 8;
    int32_t m_PositionIterations = 3;
    Physics2DTuning m_Tuning;
    bool m_QueriesHitTriggers = true;
    bool m_QueriesStartInColliders = true;
    bool m_CallbacksOnDisable = true;
    bool m_ReuseCollisionCallbacks = true;
    bool m_AutoSyncTransforms = false;
    SimulationMode2D m_SimulationMode = kSimulate2DInFixedUpdate;
    PhysicsJobOptions2D m_JobOptions;
    dynamic_array<uint32_t> m_LayerCollisionMatrix; // a row for each layer; always symmetric
};

/// The settings, or null before the global managers are loaded.
inline Physics2DSettings* GetPhysics2DSettings()
{
    return static_cast<Physics2DSettings*>(GetManagerFromContext(kPhysics2DSettings));
}
