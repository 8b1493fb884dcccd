#pragma once

#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Behaviour.h"

class Material;
class Matrix4x4f;

/// Shines a material onto all that lies before it, as a slide projector does: along its transform's z axis, into a
/// pyramid or a box. Its renderers are drawn once more with that material. See ProjectorNodes.h; main thread only.
class Projector : public Behaviour
{
    DECLARE_NATIVE_CLASS(Projector, Behaviour, 119)
    DECLARE_OBJECT_TRANSFER()

public:
    Projector(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}
    static void InitializeClass();

    void Reset() override;
    void CheckConsistency() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    /// A value that makes no sense becomes the nearest one that does.
    template <class T>
    void Set(T Projector::*setting, T value)
    {
        this->*setting = value;
        CheckConsistency();
        Changed();
    }
    void SetIgnoreLayers(uint32_t layers);
    PPtr<Material> GetMaterial() const { return m_Material; }
    void SetMaterial(PPtr<Material> material);

    /// The projection of the transform's space, without its scale: z goes from -1 to 1 between the planes.
    Matrix4x4f GetProjection() const;

    float m_NearClipPlane = 0.1F;
    float m_FarClipPlane = 100;
    float m_FieldOfView = 60; ///< vertical, in degrees
    float m_AspectRatio = 1;
    bool m_Orthographic = false;
    float m_OrthographicSize = 10; ///< half the height
    BitField m_IgnoreLayers;

protected:
    ~Projector() override = default;

private:
    void Changed();

    PPtr<Material> m_Material;
};
