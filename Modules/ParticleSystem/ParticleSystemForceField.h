#pragma once

#include "Modules/ParticleSystem/MinMaxCurve.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Math/ColorRGBAf.h"

class Texture3D;

enum class ForceFieldShape : int32_t
{
    kSphere,
    kHemisphere,
    kCylinder,
    kBox
};

struct ParticleSystemForceFieldSettings
{
    ForceFieldShape shape = ForceFieldShape::kSphere;
    float startRange = 0;
    float endRange = 1;
    float length = 1; ///< of the cylinder
    float gravityFocus = 0;
    Vector2f rotationRandomness = {0, 0};
    MinMaxCurve directionX{0};
    MinMaxCurve directionY{0};
    MinMaxCurve directionZ{0};
    MinMaxCurve gravity{1};
    MinMaxCurve rotationSpeed{0};
    MinMaxCurve rotationAttraction{0};
    MinMaxCurve drag{0};
    bool multiplyDragByParticleSize = true;
    bool multiplyDragByParticleVelocity = true;
    PPtr<Texture3D> vectorField;
    MinMaxCurve vectorFieldSpeed{1};
    MinMaxCurve vectorFieldAttraction{0};

    /// The pixels of the texture, x first, then y, then z.
    struct VectorFieldPixels
    {
        int32_t textureID = 0;
        uint32_t updateCount = 0; ///< of the texture
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t depth = 0;
        dynamic_array<ColorRGBAf> colors{kMemParticles};
    };
    VectorFieldPixels vectorFieldPixels;
};

/// The settings of a force field, which components and the updates of particle systems share. Only the holder of the
/// single reference may change them; otherwise make a copy.
class ParticleSystemForceFieldParameters final : public SharedObject, public ParticleSystemForceFieldSettings
{
public:
    explicit ParticleSystemForceFieldParameters(const ParticleSystemForceFieldSettings& settings = {})
        : SharedObject(kMemParticles), ParticleSystemForceFieldSettings(settings)
    {
    }

    static const char* GetTypeString() { return "ParticleSystemForceFieldParameters"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
};

/// Pushes, pulls and turns the particles in a part of space. Particle systems look for it with their
/// ExternalForcesModule.
class ParticleSystemForceField final : public Behaviour
{
    DECLARE_NATIVE_CLASS(ParticleSystemForceField, Behaviour, 330)
    DECLARE_OBJECT_TRANSFER()

public:
    ParticleSystemForceField(MemLabelId label, ObjectCreationMode mode);

    void CheckConsistency() override;
    void Reset() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    const ParticleSystemForceFieldParameters& GetParameters() const { return *m_Parameters; }
    const SharedObjectRef<ParticleSystemForceFieldParameters>& ShareParameters() const { return m_Parameters; }
    /// The component's own settings, for changes that are made at once.
    ParticleSystemForceFieldParameters& ChangeParameters();

protected:
    ~ParticleSystemForceField() override = default;

private:
    SharedObjectRef<ParticleSystemForceFieldParameters> m_Parameters;
};

/// The force fields that are on. Main thread only.
class ParticleSystemForceFieldManager
{
public:
    static ParticleSystemForceFieldManager& Get();

    void Add(ParticleSystemForceField& field);
    void Remove(ParticleSystemForceField& field);
    const dynamic_array<ParticleSystemForceField*>& GetFields() const { return m_Fields; }

private:
    dynamic_array<ParticleSystemForceField*> m_Fields{kMemParticles};
};
