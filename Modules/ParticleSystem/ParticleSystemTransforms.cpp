#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Sprites/SpriteRenderer.h"
#include "Runtime/Transform/Transform.h"

namespace
{
Vector3f GetWorldScaleLossy(const TransformAccess& access)
{
    const Matrix3x3f scale = access.GetWorldScale();
    return {scale.Get(0, 0), scale.Get(1, 1), scale.Get(2, 2)};
}

Matrix4x4f GetUnscaledMatrix(const TransformAccess& access)
{
    Vector3f position;
    Quaternionf rotation;
    access.GetPositionAndRotation(position, rotation);
    Matrix4x4f matrix;
    matrix.SetTRS(position, NormalizeSafe(rotation), Vector3f::kOne);
    return matrix;
}

Transform* FindSourceTransform(const ParticleSystemMainSettings& settings, const ShapeModule& shape)
{
    if (!shape.FollowsRenderer())
        return settings.customSimulationSpace;
    const Renderer* renderer = nullptr;
    if (shape.type == ParticleShapeType::kSkinnedMeshRenderer)
    {
        if (const SkinnedMeshRenderer* const skinned = shape.skinnedMeshRenderer)
            return &skinned->GetActualRootBone();
    }
    else if (shape.type == ParticleShapeType::kMeshRenderer)
        renderer = static_cast<MeshRenderer*>(shape.meshRenderer);
    else
        renderer = static_cast<SpriteRenderer*>(shape.spriteRenderer);
    return renderer && renderer->GetGameObjectPtr() ? renderer->GetGameObject().GetTransform() : nullptr;
}
} // namespace

ParticleSystem::TransformSource ParticleSystem::GetTransformSource() const
{
    if (m_Data->modules.shape.FollowsRenderer())
        return TransformSource::kShape;
    return m_MainSettings.simulationSpace == ParticleSystemSimulationSpace::kCustom ? TransformSource::kCustomSpace
                                                                                    : TransformSource::kOwn;
}

void ParticleSystem::UpdateEmitterTransforms()
{
    const TransformAccess own = GetTransform().GetTransformAccess();
    const TransformSource source = GetTransformSource();
    const Transform* const other =
        source == TransformSource::kOwn ? nullptr : FindSourceTransform(m_MainSettings, m_Data->modules.shape);
    UpdateEmitterTransforms(source, own, other ? other->GetTransformAccess() : own);

    if (const ParticleSystemRenderer* const renderer = FindRenderer())
        m_State.rendererAlignmentIsOne = renderer->GetSettings().alignment == ParticleRenderAlignment::kWorld;
}

void ParticleSystem::UpdateEmitterTransforms(const TransformAccess& own)
{
    UpdateEmitterTransforms(TransformSource::kOwn, own, own);
}

void ParticleSystem::UpdateEmitterTransforms(TransformSource source, const TransformAccess& own,
                                             const TransformAccess& other)
{
    const TransformAccess& emitter = source == TransformSource::kShape ? other : own;
    const bool followsShape = source == TransformSource::kShape;
    const ParticleShapeType shapeType = m_Data->modules.shape.type;
    m_State.shapeScale = Matrix3x3f::identity;
    switch (m_MainSettings.scalingMode)
    {
    case ParticleSystemScalingMode::kHierarchy:
        m_State.localToWorld = emitter.GetLocalToWorldMatrix();
        m_State.emitterScale = GetWorldScaleLossy(emitter);
        break;
    case ParticleSystemScalingMode::kLocal:
        m_State.localToWorld = GetUnscaledMatrix(emitter);
        m_State.emitterScale = own.GetLocalScale();
        if (!followsShape)
            m_State.localToWorld.Scale(m_State.emitterScale);
        else if (shapeType == ParticleShapeType::kMeshRenderer)
            m_State.shapeScale = emitter.GetWorldScale();
        break;
    case ParticleSystemScalingMode::kShape:
        m_State.localToWorld = GetUnscaledMatrix(emitter);
        m_State.emitterScale = Vector3f::kOne;
        if (!followsShape || shapeType != ParticleShapeType::kSkinnedMeshRenderer)
            m_State.shapeScale = emitter.GetWorldScale();
        break;
    }

    m_State.emitterRotation = NormalizeSafe(emitter.GetRotation());
    m_State.emitterScale += RestoreDepthBelowParents(m_State.localToWorld, m_State.emitterRotation);
    QuaternionToMatrix(NormalizeSafe(emitter.GetLocalRotation()), m_State.emitterLocalRotation);
    if (source == TransformSource::kCustomSpace)
    {
        const Matrix4x4f emitterToWorld = m_State.localToWorld;
        m_State.localToWorld = other.GetLocalToWorldMatrix();
        RestoreDepthBelowParents(m_State.localToWorld, NormalizeSafe(other.GetRotation()));
        Matrix4x4f worldToSpace;
        if (Matrix4x4f::Invert3DAffine(m_State.localToWorld, worldToSpace))
            m_State.emitterToSimulation = worldToSpace * emitterToWorld;
    }
    else
        m_State.emitterToSimulation = m_State.localToWorld;
    Matrix4x4f worldToLocal;
    if (Matrix4x4f::Invert3DAffine(m_State.localToWorld, worldToLocal)) // otherwise, the last matrix stays
        m_State.worldToLocal = worldToLocal;
}

// --- The body that carries the emitter ---

namespace
{
/// A body as the two physics modules know it.
struct EmitterBody
{
    Component* component = nullptr;
    ParticleSystemBodyKind kind = ParticleSystemBodyKind::kNone;
};

/// The nearest one on the way up. Physics modules may be missing, and their classes with them.
EmitterBody FindBody(const GameObject& start)
{
    static const NativeTypeRecord* const s_Body3D = TypeRegistry::FindTypeByName("Rigidbody");
    static const NativeTypeRecord* const s_Body2D = TypeRegistry::FindTypeByName("Rigidbody2D");
    for (const Transform* transform = start.GetTransform(); transform; transform = transform->GetParent())
    {
        const GameObject& gameObject = transform->GetGameObject();
        for (Component& component : gameObject.GetComponents())
        {
            if (&component.GetType() == s_Body3D)
                return {&component, ParticleSystemBodyKind::k3D};
            if (&component.GetType() == s_Body2D)
                return {&component, ParticleSystemBodyKind::k2D};
        }
    }
    return {};
}

/// Returns false for bodies that others move.
bool GetBodyVelocity(const EmitterBody& body, Vector3f& velocity)
{
    if (body.kind == ParticleSystemBodyKind::k3D)
    {
        const PhysicsModuleInterface* const physics = GetPhysicsModuleInterface();
        const auto& rigidbody = *reinterpret_cast<const Rigidbody*>(body.component);
        if (!physics || physics->IsKinematic(rigidbody))
            return false;
        velocity = physics->GetBodyVelocity(rigidbody);
        return true;
    }
    const Physics2DModuleInterface* const physics = GetPhysics2DModuleInterface();
    const auto& rigidbody = *reinterpret_cast<const Rigidbody2D*>(body.component);
    if (!physics || physics->IsKinematic(rigidbody))
        return false;
    const Vector2f flat = physics->GetBodyVelocity(rigidbody);
    velocity = {flat.x, flat.y, 0};
    return true;
}
} // namespace

void ParticleSystem::UpdateEmitterBodyVelocity()
{
    const bool hadPosition = std::exchange(m_State.hasPreviousBodyPosition, false);
    // In a space of its own, the emitter moves otherwise than the body does in the world.
    if (m_MainSettings.emitterVelocityMode != ParticleSystemEmitterVelocityMode::kRigidbody ||
        m_State.bodyKind == ParticleSystemBodyKind::kNone || GetTransformSource() == TransformSource::kCustomSpace)
        return;
    EmitterBody body = {dynamic_object_cast<Component>(Object::FindLoaded(m_State.bodyInstanceID)), m_State.bodyKind};
    if (!body.component)
    {
        body = FindBody(GetGameObject());
        m_State.bodyKind = body.kind;
        m_State.bodyInstanceID = Object::PointerToID(body.component);
    }
    if (!body.component || !body.component->GetGameObjectPtr() || !GetBodyVelocity(body, m_State.bodyVelocity))
        return;
    if (m_MainSettings.useUnscaledTime) // by its clock, the body is as slow as it looks
        m_State.bodyVelocity *= GetTimeManager().GetTimeScale();
    const Vector3f position = body.component->GetTransform().GetPosition();
    m_State.previousBodyPosition = hadPosition && !m_State.justStarted ? m_State.bodyPosition : position;
    m_State.bodyPosition = position;
    m_State.hasPreviousBodyPosition = true;
}
