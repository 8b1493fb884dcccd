/*
 * Runs a range of expressions in the order of their array: each reads the value slots of its
 * operands and writes its own slot. An operand therefore has to stand before its user, or the user
 * sees what an earlier pass left. Evaluate handles the short operations itself and hands the
 * others to a method for their group, chosen by ranges of operation numbers.
 * PrepareExpressionObjects has to run first, on the main thread, with the same frame number: it
 * readies mesh buffers and stores the root matrices that the evaluation then looks up.
 */
#include "Modules/VFX/Expressions/VFXExpressionEvaluator.h"

#include "Modules/VFX/Batches/VFXBakedCurveTexture.h"
#include "Modules/VFX/Expressions/VFXArithmetic.h"
#include "Modules/VFX/Expressions/VFXMeshSampling.h"
#include "Modules/VFX/Expressions/VFXNoise.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/Spawners/VFXSpawnerState.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

// --- Colours, and numbers at random ---

namespace
{
/// Hue, saturation and value, from 0 to 1.
Vector3f ConvertColorToHSV(const Vector3f& color)
{
    // The strongest channel picks a third of the colour circle, and the difference of the other
    // two moves the hue within it. For (1, 0.5, 0) red wins, the difference is 0.5, and the hue
    // becomes 0.5 / 6, or 30 degrees.
    const auto [r, g, b] = color;
    float value, others, difference, sector;
    if (b > g && b > r)
        value = b, others = std::min(r, g), difference = r - g, sector = 4;
    else if (g > r)
        value = g, others = std::min(r, b), difference = b - r, sector = 2;
    else
        value = r, others = std::min(g, b), difference = g - b, sector = 0;
    // Black leaves early, as the saturation is a division by the value.
    if (value == 0)
        return Vector3f(0, 0, 0);
    // For greys the range is 0. They reach the last branch above with a difference and a sector of
    // 0, so hue and saturation both stay 0.
    const float range = value - others;
    float saturation = 0;
    if (range != 0)
    {
        saturation = range / value;
        difference /= range;
    }
    // Between magenta and red the difference is negative: (1, 0, 1) gives -1 / 6, which is moved
    // up by a full turn to 5 / 6.
    const float hue = (difference + sector) / 6;
    return Vector3f(hue < 0 ? hue + 1 : hue, saturation, value);
}

Vector3f ConvertHSVToColor(const Vector3f& hsv)
{
    // c is the spread between the strongest and the weakest channel, x the height of the middle
    // one, and rest lifts all three to the wanted value. For (0.25, 1, 1) the angle is 90 degrees,
    // x is 0.5, and the colour is (0.5, 1, 0). A hue of 1 lands in the last branch with x = 0, the
    // same red as hue 0.
    const float degrees = hsv.x * 360, c = hsv.y * hsv.z;
    const float x = c * (1 - std::abs(std::fmod(degrees / 60, 2.0F) - 1)), rest = hsv.z - c;
    const Vector3f color = degrees < 60    ? Vector3f(c, x, 0)
                           : degrees < 120 ? Vector3f(x, c, 0)
                           : degrees < 180 ? Vector3f(0, c, x)
                           : degrees < 240 ? Vector3f(0, x, c)
                           : degrees < 300 ? Vector3f(x, 0, c)
                                           : Vector3f(c, 0, x);
    return color + Vector3f(rest, rest, rest);
}

/// A random number from 0 to 1. It never is 1 itself.
float GetRandomFromSeed(uint32_t seed)
{
    // kOne is the bit pattern of 1.0F. The function keeps no state: equal seeds give equal
    // numbers, and seed 0 gives 0.
    constexpr uint32_t kMultiplier = 0x45D9F3B, kOne = 0x3F800000;
    seed = ((seed >> 16) ^ seed) * kMultiplier;
    seed = ((seed >> 16) ^ seed) * kMultiplier;
    // The shift by 9 leaves 23 bits, just the fraction of a float, so the exponent of kOne stays
    // intact. The float lies from 1 to below 2, and subtracting 1 brings it into range.
    return std::bit_cast<float>((seed >> 9 ^ seed >> 25) | kOne) - 1;
}

// As the processor converts numbers that are too large.

int32_t TruncateToInt(float value)
{
    // Casting a float that doesn't fit is undefined in C++, so the range is tested first. NaN
    // fails both comparisons and gives INT32_MIN as well.
    return value >= -0x1p31F && value < 0x1p31F ? int32_t(value) : INT32_MIN;
}
uint32_t TruncateToUint(float value)
{
    // Going through 64 bits keeps the low 32 bits of the number: -1 becomes 4294967295 and
    // 4294967296 becomes 0. NaN and numbers beyond 64 bits give 0.
    return value >= -0x1p63F && value < 0x1p63F ? uint32_t(int64_t(value)) : 0;
}

/// The matrix without its projection.
Matrix4x4f GetAffinePart(Matrix4x4f matrix)
{
    // The last row is replaced in a copy, as the parameter is passed by value; the caller's matrix
    // keeps its projection.
    matrix.SetRow(3, Vector4f(0, 0, 0, 1));
    return matrix;
}

// --- The evaluation ---

class Evaluator
{
public:
    // The evaluator stores references only, so the containers and inputs must outlive it.
    Evaluator(const VFXExpressionContainer& container, VFXValueContainer& values, const VFXEvaluationInputs& inputs)
        : m_Expressions(container.expressions), m_Values(values), m_Inputs(inputs)
    {
    }

    void Evaluate(const Expression& expression);

private:
    // Operands, by their number
    uint32_t GetIndex(int operand) const { return uint32_t(m_Expressions[m_Expression->data[operand]].valueIndex); }
    // An operand is found in two steps: data holds the number of another expression, and that
    // expression's valueIndex names the slot. If data[1] is 7, operand 1 is read from the slot of
    // expression 7.
    template <class T>
    T Get(int operand) const
    {
        return m_Values.Get<T>(GetIndex(operand));
    }
    // The object's type is checked on each call. The result can be null, so the callers either
    // test it or pass it to functions that take a pointer.
    template <class T>
    T* GetObject(int operand) const
    {
        return dynamic_object_cast<T>(m_Values.GetObjectEntry(GetIndex(operand)).object);
    }
    /// A constant, not an operand.
    int32_t GetConstant(int place) const { return m_Expression->data[place]; }

    uint32_t GetResultIndex() const { return uint32_t(m_Expression->valueIndex); }
    uint32_t* GetResult() { return m_Values.GetWords(GetResultIndex()); }
    // The type of the argument decides what is stored, which is why callers first convert times to
    // float and sizes to uint32_t.
    template <class T>
    void Set(const T& value)
    {
        m_Values.Set(GetResultIndex(), value);
    }
    void SetObject(Object* object) { m_Values.SetObjectEntry(GetResultIndex(), {object, Object::PointerToID(object)}); }
    // A reference to a buffer takes four words: the owner's instance ID in the first and the kind
    // of buffer in the third. Without an owner the ID is 0, while the kind is still written.
    void SetBufferReference(const Object* owner, uint32_t kind)
    {
        uint32_t* const words = GetResult();
        words[0] = owner ? uint32_t(owner->GetInstanceID()) : 0;
        words[1] = 0;
        words[2] = kind;
        words[3] = 0;
    }

    void EvaluateStepOrClock();
    void EvaluateMatrix();
    void EvaluateSample();
    void EvaluateObject();
    void EvaluateBits();
    void EvaluateConversion();
    void EvaluateCamera();
    void EvaluateNoise();
    void EvaluateMesh();
    void EvaluateSpawner(const VFXSpawnerState& state);

    void ReferToSkinnedVertices();
    Matrix4x4f GetSkinnedRootMatrix() const;
    void Bake();
    void ReadEventAttribute(const VFXSpawnerState& state);

    const dynamic_array<Expression>& m_Expressions;
    VFXValueContainer& m_Values;
    const VFXEvaluationInputs& m_Inputs;
    // Evaluate sets this before anything else; the operand and result helpers depend on it.
    const Expression* m_Expression = nullptr;
};

void Evaluator::Evaluate(const Expression& expression)
{
    m_Expression = &expression;
    const int32_t op = expression.op;
    switch (op)
    {
    case kVFXNoOperation:
    case kVFXExternalValue:
        break;
    case kVFXMakeVector2:
        Set(Vector2f(Get<float>(0), Get<float>(1)));
        break;
    case kVFXMakeVector3:
        Set(Vector3f(Get<float>(0), Get<float>(1), Get<float>(2)));
        break;
    case kVFXMakeVector4:
        Set(Vector4f(Get<float>(0), Get<float>(1), Get<float>(2), Get<float>(3)));
        break;
    // data[2] is the number of the component itself, not of an expression: 1 copies the second
    // word.
    case kVFXVectorComponent:
        *GetResult() = m_Values.GetWords(GetIndex(0))[GetConstant(2)];
        break;
    case kVFXSelect:
        // Both choices have been evaluated already; this only copies one of them. The type in
        // data[3] gives the size, and memmove allows the result to share the slot of its source.
        std::memmove(GetResult(), m_Values.GetWords(GetIndex(Get<bool>(0) ? 1 : 2)),
                     GetVFXValueTypeSize(uint32_t(GetConstant(3))) * sizeof(uint32_t));
        break;
    // The operands are passed as raw words. The type in data[2] decides how they are read, and
    // data[3] holds the number of the comparison.
    case kVFXCompare:
        Set(CompareVFXValues(GetConstant(3), uint32_t(GetConstant(2)), Get<uint32_t>(0), Get<uint32_t>(1)));
        break;
    // Each draw advances the generator of the step, so adding, removing or reordering such
    // expressions changes the numbers that later ones get.
    case kVFXNextRandom:
        Set(m_Inputs.step.random->GetFloat());
        break;
    case kVFXHashedRandom:
        Set(GetRandomFromSeed(Get<uint32_t>(0)));
        break;
    case kVFXColorToHueSatVal:
        Set(ConvertColorToHSV(Get<Vector3f>(0)));
        break;
    case kVFXHueSatValToColor:
        Set(ConvertHSVToColor(Get<Vector3f>(0)));
        break;
    case kVFXBoolAnd:
        Set(Get<bool>(0) && Get<bool>(1));
        break;
    // A bool fills only the lowest byte of its word, so the other bytes are masked out before the
    // result is stored as a whole word.
    case kVFXBoolOr:
        Set((Get<uint32_t>(0) | Get<uint32_t>(1)) & 0xFF);
        break;
    // Flipping the lowest bit negates the bool because its byte is either 0 or 1.
    case kVFXBoolNot:
        Set((Get<uint32_t>(0) & 0xFF) ^ 1);
        break;
    // Each test relies on the ones before it having failed, so the chain works only while the
    // operations stay grouped in this order. A new operation has to be numbered inside its group,
    // or it reaches the wrong method. Spawner operations come last; without a spawner state they
    // leave their slot as it was.
    default:
        if (op < 0 || op >= kVFXOperationCount)
            LogError("Invalid operation type: %d", op);
        else if (op <= kVFXClockScale)
            EvaluateStepOrClock();
        else if (op <= kVFXBinaryLog)
            EvaluateUnaryOperation(op, uint32_t(GetConstant(3)), m_Values.GetWords(GetIndex(0)), GetResult());
        else if (op <= kVFXArcTangent2)
            EvaluateBinaryOperation(op, uint32_t(GetConstant(3)), m_Values.GetWords(GetIndex(0)),
                                    m_Values.GetWords(GetIndex(1)), GetResult());
        else if (op <= kVFXMatrixColumnXYZW)
            EvaluateMatrix();
        else if (op <= kVFXMeshIndexAt)
            EvaluateSample();
        else if (op <= kVFXGradientToTexture)
            EvaluateObject();
        else if (op <= kVFXBitsNot)
            EvaluateBits();
        else if (op <= kVFXBoolAsFloat)
            EvaluateConversion();
        else if (op <= kVFXCameraOrthoSize)
            EvaluateCamera();
        else if (op <= kVFXNoiseCellBlend2D)
            EvaluateNoise();
        else if (op <= kVFXTextureSizeZ)
            EvaluateMesh();
        else if (m_Inputs.spawnerState)
            EvaluateSpawner(*m_Inputs.spawnerState);
    }
}

// Values come from three sources: the step of this effect, the settings of the manager and the
// global clock. As in the other group methods, an operation without a case writes nothing.
void Evaluator::EvaluateStepOrClock()
{
    const VFXStepParameters& step = m_Inputs.step;
    const TimeManager& time = GetTimeManager();
    switch (m_Expression->op)
    {
    case kVFXEffectDeltaTime:
        return Set(step.deltaTime);
    case kVFXEffectTime:
        return Set(float(step.time));
    case kVFXEffectSeed:
        return Set(step.seed);
    case kVFXEffectLocalToWorld:
        return Set(step.localToWorld);
    case kVFXEffectWorldToLocal:
        return Set(step.worldToLocal);
    case kVFXEffectFrameIndex:
        return Set(step.frameIndex);
    case kVFXEffectPlayRate:
        return Set(step.playRate);
    case kVFXEffectStepDelta:
        return Set(step.stepDelta);
    case kVFXSettingsMaxDeltaTime:
        return Set(GetVFXManager()->GetMaxDeltaTime());
    case kVFXSettingsFixedTimeStep:
        return Set(GetVFXManager()->GetFixedTimeStep());
    case kVFXClockDelta:
        return Set(time.GetDeltaTime());
    case kVFXClockUnscaledDelta:
        return Set(time.GetActiveTime().m_UnscaledDeltaTime);
    case kVFXClockSmoothedDelta:
        return Set(time.GetActiveTime().m_SmoothDeltaTime);
    case kVFXClockTime:
        return Set(float(time.GetCurTime()));
    case kVFXClockUnscaledTime:
        return Set(float(time.GetActiveTime().m_UnscaledTime));
    case kVFXClockTimeSinceLevelLoad:
        return Set(float(time.GetTimeSinceLevelLoad()));
    case kVFXClockScale:
        return Set(time.GetTimeScale());
    }
}

void Evaluator::EvaluateMatrix()
{
    const int32_t op = m_Expression->op;
    // The three operations that build a matrix come first, because their operand 0 is a vector.
    // Everything below may then read operand 0 as a matrix.
    if (op == kVFXComposeMatrix)
    {
        Matrix4x4f matrix;
        // The operands are position, angles and scale. The angles are in degrees and have to be
        // converted before the quaternion is made.
        matrix.SetTRS(Get<Vector3f>(0), EulerToQuaternion(Get<Vector3f>(1) * kDegreesToRadians), Get<Vector3f>(2));
        return Set(matrix);
    }
    if (op == kVFXMatrixFromAxes)
    {
        Matrix4x4f matrix;
        // The position is the last operand but the first argument; the axes are operands 0 to 2.
        matrix.SetPositionAndBasis(Get<Vector3f>(3), Get<Vector3f>(0), Get<Vector3f>(1), Get<Vector3f>(2));
        return Set(matrix);
    }
    if (op == kVFXMatrixFromColumns)
    {
        Matrix4x4f matrix;
        for (int i = 0; i < 4; ++i)
            matrix.SetColumn(i, Get<Vector4f>(i));
        return Set(matrix);
    }

    // This is a copy, so inverting or transposing it in place leaves the operand's slot untouched
    // for other expressions.
    Matrix4x4f matrix = Get<Matrix4x4f>(0);
    switch (op)
    {
    case kVFXMatrixInverse:
        Matrix4x4f::Invert(matrix, matrix);
        return Set(matrix);
    case kVFXAffineInverse:
        Matrix4x4f::Invert3DAffine(matrix, matrix);
        return Set(matrix);
    case kVFXMatrixTranspose:
        matrix.Transpose();
        return Set(matrix);
    case kVFXMatrixTranslation:
        return Set(matrix.GetPosition());
    case kVFXMatrixEulerAngles:
        // Rotation and scale are read without the projection row, and the angles go back to
        // degrees to match what kVFXComposeMatrix takes.
        return Set(QuaternionToEuler(GetAffinePart(matrix).GetRotation()) * kRadiansToDegrees);
    case kVFXMatrixAxisScale:
        return Set(GetAffinePart(matrix).GetLossyScale());
    case kVFXMatrixProduct:
        return Set(matrix * Get<Matrix4x4f>(1));
    case kVFXApplyToPoint:
        return Set(matrix.MultiplyPoint3(Get<Vector3f>(1)));
    case kVFXApplyToDirection:
        return Set(matrix.MultiplyVector3(Get<Vector3f>(1)));
    case kVFXApplyToNormal:
    {
        // The matrix is applied as it stands, and dividing by the length makes the result a unit
        // vector again. A vector of length 0 turns into NaN.
        const Vector3f normal = matrix.MultiplyVector3(Get<Vector3f>(1));
        return Set(normal / Magnitude(normal));
    }
    case kVFXApplyToVector4:
        return Set(matrix.MultiplyVector4(Get<Vector4f>(1)));
    case kVFXMatrixColumnXYZ:
    case kVFXMatrixColumnXYZW:
    {
        const auto column = Get<uint32_t>(1); // a script may have set it
        // A number past the last column gives zeros instead of a read beyond the matrix. As the
        // number is unsigned, a negative one counts as too large as well.
        const Vector4f value = column < 4 ? matrix.GetColumn(int(column)) : Vector4f::kZero;
        // The two operations have slots of different sizes, so the shorter one must store three
        // components only.
        return op == kVFXMatrixColumnXYZ ? Set(value.GetXYZ()) : Set(value);
    }
    }
}

void Evaluator::EvaluateSample()
{
    const int32_t op = m_Expression->op;
    if (op == kVFXEvaluateCurve)
    {
        const AnimationCurve* const curve = m_Values.GetAnimationCurve(GetIndex(0));
        // A missing curve counts as 0 everywhere. Unlike the gradient below, the curve gets its
        // time without clamping.
        return Set(curve ? curve->Evaluate(Get<float>(1)) : 0);
    }
    if (op == kVFXEvaluateGradient)
    {
        const Gradient* const gradient = m_Values.GetGradient(GetIndex(0));
        // Times outside 0 to 1 take the colour at the nearer end; a missing gradient gives
        // transparent black.
        const auto time = Get<float>(1);
        const ColorRGBAf color = gradient ? gradient->Evaluate(time > 1   ? 1
                                                               : time < 0 ? 0
                                                                          : time)
                                          : ColorRGBAf(0, 0, 0, 0);
        return Set(Vector4f(color.r, color.g, color.b, color.a));
    }

    // The remaining operations share their operands: the mesh, a position and a packed format. The
    // mesh may be null here and is passed on as it is.
    const Mesh* const mesh = GetObject<Mesh>(0);
    const auto position = Get<uint32_t>(1), format = Get<uint32_t>(2);
    if (op == kVFXMeshIndexAt)
        return Set(VFXMeshGetIndex(mesh, position, format));
    if (op == kVFXMeshVertexColor)
        return Set(VFXMeshFetchColor(mesh, position, format));
    const Vector4f value = VFXMeshFetchVector4(mesh, position, format);
    // The operations for one to four components follow each other, so the distance from the first
    // gives the count: kVFXMeshVertex1 + 2 copies three floats. Copying all four would overwrite
    // the words after a shorter slot.
    std::memcpy(GetResult(), &value, size_t(op - kVFXMeshVertex1 + 1) * sizeof(float));
}

// --- Objects. PrepareExpressionObjects has seen to all that only the main thread may do. ---

void Evaluator::EvaluateObject()
{
    switch (m_Expression->op)
    {
    case kVFXMeshVertexBufferRef:
        // The kinds for vertex streams are consecutive, so stream 2 is kFirstMeshVertexStream + 2.
        // Operand 1 is the packed channel, which names the stream.
        return SetBufferReference(GetObject<Mesh>(0), VFXValueContainer::kFirstMeshVertexStream +
                                                          VFXMeshChannelInfoGetStream(Get<uint32_t>(1)));
    case kVFXSkinnedVertexBufferRef:
        return ReferToSkinnedVertices();
    case kVFXMeshIndexBufferRef:
        return SetBufferReference(GetObject<Mesh>(0), VFXValueContainer::kMeshIndices);
    case kVFXSkinnedRendererMesh:
    {
        // Only the instance ID is taken from the renderer's mesh reference, and the lookup that
        // may run on other threads turns it into a pointer.
        const auto* const renderer = GetObject<SkinnedMeshRenderer>(0);
        return SetObject(renderer ? Object::IDToPointerThreadSafe(renderer->GetMesh().GetInstanceID()) : nullptr);
    }
    case kVFXSkinnedRootMatrix:
        return Set(GetSkinnedRootMatrix());
    case kVFXCurveToTexture:
    case kVFXGradientToTexture:
        return Bake();
    }
}

void Evaluator::ReferToSkinnedVertices()
{
    // Stream 0 is taken from the renderer, which holds its skinned vertices; the other streams are
    // read from the shared mesh.
    const uint32_t stream = VFXMeshChannelInfoGetStream(Get<uint32_t>(1));
    const auto* const renderer = GetObject<SkinnedMeshRenderer>(0);
    // A 1 in data[3] asks for the vertices of the previous frame, any other number for the current
    // ones.
    if (stream == 0)
        return SetBufferReference(renderer, GetConstant(3) == 1 ? VFXValueContainer::kPreviousSkinnedVertices
                                                                : VFXValueContainer::kSkinnedVertices);
    const Object* const mesh = renderer ? Object::IDToPointerThreadSafe(renderer->GetMesh().GetInstanceID()) : nullptr;
    SetBufferReference(mesh, VFXValueContainer::kFirstMeshVertexStream + stream);
}

Matrix4x4f Evaluator::GetSkinnedRootMatrix() const
{
    // Space 0 is that of the renderer's parent and space 1 the world, as PrepareRootMatrices fills
    // them. Other numbers, or a missing renderer, give the identity.
    const auto space = uint32_t(GetConstant(3));
    const VFXSkinnedMeshCache* const cache =
        GetObject<SkinnedMeshRenderer>(0) && space < 2 ? m_Values.GetSkinnedMeshCache(GetIndex(0)) : nullptr;
    if (!cache)
        return Matrix4x4f::identity;
    // The cache has two places, used in turn by the lowest bit of the frame: frame 7 is in place 1
    // and frame 6 in place 0. The stored frame number must be compared too, since place 1 could
    // still hold frame 5.
    const uint32_t frame = m_Inputs.step.frameIndex, previous = frame - 1;
    // If the previous frame wasn't prepared, the current matrix stands in for it, so the root
    // appears not to have moved.
    if (GetConstant(2) == 1 && cache->frames[space][previous & 1] == previous)
        return cache->matrices[space][previous & 1];
    // Without a matrix prepared for exactly this frame the result is the identity, never an
    // outdated matrix.
    return cache->frames[space][frame & 1] == frame ? cache->matrices[space][frame & 1] : Matrix4x4f::identity;
}

void Evaluator::Bake()
{
    // The slot of the curve or gradient carries the flag for changes in its first word. It is
    // taken by reference, because the flag is cleared in the slot itself.
    uint32_t& word = *m_Values.GetWords(GetIndex(0));
    // An unchanged curve keeps the result of its last baking. Without a texture to bake into, the
    // flag stays set, so a later evaluation can still do the work.
    if (!(word & VFXValueContainer::kHasChanged) || !m_Inputs.bakedCurves)
        return;
    word &= ~VFXValueContainer::kHasChanged;
    const auto place = uint32_t(GetConstant(3));
    // Instance and place together tell the texture where to put this curve, so instances of one
    // effect don't overwrite each other.
    const uint32_t instance = m_Inputs.step.instanceIndex;
    if (m_Expression->op == kVFXCurveToTexture)
    {
        if (const AnimationCurve* curve = m_Values.GetAnimationCurve(GetIndex(0)))
            Set(m_Inputs.bakedCurves->BakeCurve(instance, place, *curve));
    }
    else if (const Gradient* gradient = m_Values.GetGradient(GetIndex(0)))
        Set(m_Inputs.bakedCurves->BakeGradient(instance, place, *gradient));
}

// --- Bits and types ---

void Evaluator::EvaluateBits()
{
    // They are single words: see VFXExpressionContainer::IsSound.
    const auto first = Get<uint32_t>(0);
    // This is handled first because it has no second operand to read.
    if (m_Expression->op == kVFXBitsNot)
        return Set(~first);
    const auto second = Get<uint32_t>(1);
    switch (m_Expression->op)
    {
    // Shifting a 32-bit number by 32 or more is undefined in C++, so only the low five bits of the
    // distance count: 33 shifts by 1.
    case kVFXShiftLeft:
        return Set(first << (second & 31));
    case kVFXShiftRight:
        return Set(first >> (second & 31));
    case kVFXBitsOr:
        return Set(first | second);
    case kVFXBitsAnd:
        return Set(first & second);
    case kVFXBitsXor:
        return Set(first ^ second);
    }
}

void Evaluator::EvaluateConversion()
{
    // The same word is kept both as raw bits and as a float; each case uses the reading that fits
    // its source type.
    const auto word = Get<uint32_t>(0);
    const auto number = std::bit_cast<float>(word);
    switch (m_Expression->op)
    {
    case kVFXUintAsFloat:
        return Set(float(word));
    case kVFXIntAsFloat:
        return Set(float(int32_t(word)));
    case kVFXFloatAsUint:
        return Set(TruncateToUint(number));
    case kVFXFloatAsInt:
        return Set(TruncateToInt(number));
    // Between the integer types the bits stay as they are: -1 becomes 4294967295 and the other way
    // round.
    case kVFXIntAsUint:
    case kVFXUintAsInt:
        return Set(word);
    case kVFXIntAsBool:
    case kVFXUintAsBool:
        return Set(word != 0);
    // The comparison is made on the number, not on the word: -0.0 has a bit set but still counts
    // as false. NaN counts as true.
    case kVFXFloatAsBool:
        return Set(number != 0);
    // Only the lowest byte belongs to the bool; the mask keeps the rest of the word out of the
    // number.
    case kVFXBoolAsInt:
    case kVFXBoolAsUint:
        return Set(word & 0xFF);
    case kVFXBoolAsFloat:
        return Set(float(Get<bool>(0)));
    }
}

// --- The main camera ---

void Evaluator::EvaluateCamera()
{
    // The camera is read from a record in the inputs, so no camera object is touched during the
    // evaluation.
    const VFXCameraRecord& camera = m_Inputs.camera;
    switch (m_Expression->op)
    {
    case kVFXCameraMatrix:
        return Set(camera.view.localToWorld);
    case kVFXCameraVerticalFov:
        return Set(camera.view.verticalFieldOfView);
    case kVFXCameraNear:
        return Set(camera.view.nearClip);
    case kVFXCameraFar:
        return Set(camera.view.farClip);
    case kVFXCameraAspect:
        return Set(camera.view.aspect);
    case kVFXCameraTargetSize:
        return Set(camera.view.targetSize);
    case kVFXCameraBufferArguments:
        return Set(Vector2f(float(camera.bufferArguments[0]), float(camera.bufferArguments[1])));
    case kVFXCameraLensOffset:
        return Set(camera.view.lensShift);
    case kVFXCameraBufferTexture:
    {
        // data[3] is a constant that GetBufferIndex maps to a place in the record. A result
        // outside the record leads to ID 0 instead of a read past the array.
        const uint32_t buffer = VFXCameraRecord::GetBufferIndex(uint32_t(GetConstant(3)));
        const int32_t id = buffer < VFXCameraRecord::kBufferCount ? camera.buffers[buffer] : 0;
        return SetObject(dynamic_object_cast<Texture>(Object::IDToPointerThreadSafe(id)));
    }
    case kVFXCameraOrthographic:
        return Set(camera.view.isOrthographic);
    case kVFXCameraOrthoSize:
        return Set(camera.view.orthographicSize);
    }
}

// --- Noise ---

void Evaluator::EvaluateNoise()
{
    // The three settings are packed into one vector, whose meaning depends on the operation: for
    // VoroNoise2D the last two are jitter and smoothness, for the others they weigh and scale
    // further octaves.
    const auto settings = Get<Vector3f>(1);
    // This has to come before the octaves are read, as it takes no count of octaves in operand 2.
    if (m_Expression->op == kVFXNoiseCellBlend2D)
        return Set(VoroNoise2D(Get<Vector2f>(0), settings.x, settings.y, settings.z));
    const VFXNoiseOctaves octaves = {settings.x, settings.y, settings.z, Get<int32_t>(2)};
    // Plain noise stores its value followed by one slope per axis, so its result has one component
    // more than its place. Curl noise stores just a vector with as many components as the place.
    switch (m_Expression->op)
    {
    case kVFXNoiseValue1D:
        return Set(ValueNoise1D(Get<float>(0), octaves));
    case kVFXNoiseValue2D:
        return Set(ValueNoise2D(Get<Vector2f>(0), octaves));
    case kVFXNoiseValue3D:
        return Set(ValueNoise3D(Get<Vector3f>(0), octaves));
    case kVFXCurlValue2D:
        return Set(ValueCurlNoise2D(Get<Vector2f>(0), octaves));
    case kVFXCurlValue3D:
        return Set(ValueCurlNoise3D(Get<Vector3f>(0), octaves));
    case kVFXNoisePerlin1D:
        return Set(PerlinNoise1D(Get<float>(0), octaves));
    case kVFXNoisePerlin2D:
        return Set(PerlinNoise2D(Get<Vector2f>(0), octaves));
    case kVFXNoisePerlin3D:
        return Set(PerlinNoise3D(Get<Vector3f>(0), octaves));
    case kVFXCurlPerlin2D:
        return Set(PerlinCurlNoise2D(Get<Vector2f>(0), octaves));
    case kVFXCurlPerlin3D:
        return Set(PerlinCurlNoise3D(Get<Vector3f>(0), octaves));
    case kVFXNoiseCellular1D:
        return Set(CellularNoise1D(Get<float>(0), octaves));
    case kVFXNoiseCellular2D:
        return Set(CellularNoise2D(Get<Vector2f>(0), octaves));
    case kVFXNoiseCellular3D:
        return Set(CellularNoise3D(Get<Vector3f>(0), octaves));
    case kVFXCurlCellular2D:
        return Set(CellularCurlNoise2D(Get<Vector2f>(0), octaves));
    case kVFXCurlCellular3D:
        return Set(CellularCurlNoise3D(Get<Vector3f>(0), octaves));
    }
}

// --- Sizes of meshes, buffers and textures ---

void Evaluator::EvaluateMesh()
{
    const int32_t op = m_Expression->op;
    // Texture sizes are the last operations of this group, so one comparison separates them. They
    // have to be handled before operand 0 is read as a mesh.
    if (op >= kVFXTextureSizeX)
    {
        const Texture* const texture = GetObject<Texture>(0);
        // A missing texture has size 0 in each direction.
        const int size = !texture                 ? 0
                         : op == kVFXTextureSizeX ? texture->GetDataWidth()
                         : op == kVFXTextureSizeY ? texture->GetDataHeight()
                                                  : texture->GetSliceCount();
        return Set(uint32_t(size));
    }
    // Buffers are looked up by their slot, not as objects, so these two cases also come before the
    // mesh is fetched.
    if (op == kVFXBufferElementStride)
        return Set(m_Values.GetGraphicsBuffer(GetIndex(0)).GetStride());
    if (op == kVFXBufferElementCount)
        return Set(m_Values.GetGraphicsBuffer(GetIndex(0)).GetCount());

    const Mesh* const mesh = GetObject<Mesh>(0);
    switch (op)
    {
    case kVFXMeshVertexTotal:
        return Set(VFXMeshGetVertexCount(mesh));
    case kVFXMeshChannelWordOffset:
        return Set(VFXMeshGetChannelOffset(mesh, Get<uint32_t>(1)));
    case kVFXMeshChannelPacked:
        return Set(VFXMeshGetChannelInfo(mesh, Get<uint32_t>(1)));
    case kVFXMeshStreamWordStride:
        return Set(VFXMeshGetVertexStride(mesh, Get<uint32_t>(1)));
    case kVFXMeshIndexTotal:
        return Set(VFXMeshGetIndexCount(mesh));
    case kVFXMeshIndexWidth:
        return Set(VFXMeshGetIndexFormat(mesh));
    }
}

// --- Spawners ---

void Evaluator::EvaluateSpawner(const VFXSpawnerState& state)
{
    // The values describe the spawner as it is at this moment, so expressions that depend on it
    // must be evaluated again for each spawner.
    switch (m_Expression->op)
    {
    case kVFXReadEventAttribute:
        return ReadEventAttribute(state);
    case kVFXSpawnerNewLoop:
        return Set(state.IsNewLoop());
    case kVFXSpawnerLoopState:
        return Set(uint32_t(state.GetLoopState()));
    case kVFXSpawnerSpawnCount:
        return Set(state.GetSpawnCount());
    case kVFXSpawnerDeltaTime:
        return Set(state.deltaTime);
    case kVFXSpawnerTotalTime:
        return Set(float(state.totalTime));
    case kVFXSpawnerDelayBefore:
        return Set(state.settings.delayBeforeLoop);
    case kVFXSpawnerLoopDuration:
        return Set(state.settings.loopDuration);
    case kVFXSpawnerDelayAfter:
        return Set(state.settings.delayAfterLoop);
    case kVFXSpawnerLoopIndex:
        return Set(state.loopIndex);
    case kVFXSpawnerLoopCount:
        return Set(state.settings.loopCount);
    }
}

void Evaluator::ReadEventAttribute(const VFXSpawnerState& state)
{
    // Both are constants of the expression: data[3] is the type and data[2] the offset of the
    // attribute, counted in words.
    const auto type = uint32_t(GetConstant(3)), offset = uint32_t(GetConstant(2));
    // Numbers, vectors of floats and bools can be read; other types are logged and leave the
    // result as it was.
    if (!(type >= kVFXValueFloat && type <= kVFXValueUint32) && type != kVFXValueBoolean)
        return LogError("kVFXReadEventAttribute, invalid VFXValueType: %d", type);
    const VFXEventAttribute& attribute = state.GetEventAttribute();
    const uint32_t size = GetVFXValueTypeSize(type), stride = attribute.GetBuffer().GetStride();
    const uint32_t* const words = attribute.GetWords();
    // The offset is tested first so that the subtraction can't wrap below 0. With a stride of 8
    // and an offset of 6, a size of 3 exceeds the 2 that remain. An attribute that doesn't fit
    // leaves the result unchanged.
    if (!words || offset > stride || size > stride - offset)
        return;
    // Only the lowest byte of a bool is valid, so the word isn't copied whole.
    if (type == kVFXValueBoolean)
        *GetResult() = words[offset] & 0xFF;
    else
        std::copy_n(words + offset, size, GetResult());
}
} // namespace

void EvaluateExpressions(const VFXExpressionContainer& expressions, VFXValueContainer& values, uint32_t first,
                         uint32_t end, const VFXEvaluationInputs& inputs)
{
    Evaluator evaluator(expressions, values, inputs);
    // The range excludes its end, and an end beyond the array is cut back. If first isn't below
    // it, nothing is evaluated.
    end = std::min(end, uint32_t(expressions.expressions.size()));
    for (uint32_t i = first; i < end; ++i)
        evaluator.Evaluate(expressions.expressions[i]);
}

// --- On the main thread ---

/// Computes the matrices of the root bone, in the space of the renderer's parent and in the world.
static void PrepareRootMatrices(const SkinnedMeshRenderer& renderer, VFXSkinnedMeshCache& cache, uint32_t frame)
{
    const Transform& root = renderer.GetActualRootBone();
    const Transform& own = *renderer.GetGameObject().GetComponent<Transform>();
    // Frames alternate between two places, so writing this one leaves the matrices of the previous
    // frame for GetSkinnedRootMatrix.
    const uint32_t place = frame & 1;
    cache.matrices[1][place] = root.GetLocalToWorldMatrixNoScale();
    // If the renderer has no separate root bone, its local position and rotation already are the
    // matrix in the parent's space. For another bone the world matrix is brought into that space;
    // without a parent the two spaces are the same.
    if (&root == &own)
        cache.matrices[0][place].SetTR(own.GetLocalPosition(), own.GetLocalRotation());
    else if (const Transform* parent = own.GetParent())
        cache.matrices[0][place] = parent->GetWorldToLocalMatrix() * cache.matrices[1][place];
    else
        cache.matrices[0][place] = cache.matrices[1][place];
    // The frame number marks both matrices as current; readers ignore a place whose number doesn't
    // match.
    cache.frames[0][place] = cache.frames[1][place] = frame;
}

void PrepareExpressionObjects(const VFXExpressionContainer& expressions, VFXValueContainer& values, uint32_t frame)
{
    // A first pass collects what the expressions read, so that meshes and renderers are only
    // changed for effects that need it. The flags hold for the whole container, not for single
    // objects.
    bool readsVertices = false, readsIndices = false, readsSkinned = false, readsRoots = false;
    for (const Expression& expression : expressions.expressions)
    {
        readsVertices |= expression.op == kVFXMeshVertexBufferRef;
        readsIndices |= expression.op == kVFXMeshIndexBufferRef;
        readsSkinned |= expression.op == kVFXSkinnedVertexBufferRef || expression.op == kVFXSkinnedRendererMesh;
        readsRoots |= expression.op == kVFXSkinnedRootMatrix;
    }
    if (!readsVertices && !readsIndices && !readsSkinned && !readsRoots)
        return;

    // Vertex buffers are opened to compute shaders for each mesh that gets here, index buffers
    // only if an expression refers to them. Both are requested before CreateMesh, so that it can
    // take them into account.
    const auto prepareMesh = [&](Mesh* mesh)
    {
        if (!mesh || !mesh->CanAccess())
            return;
        mesh->AddVertexBufferComputeTarget();
        if (readsIndices)
            mesh->AddIndexBufferComputeTarget();
        mesh->CreateMesh();
    };
    // All of them come from outside; other expressions only choose.
    for (const Expression& expression : expressions.expressions)
    {
        if (expression.op != kVFXExternalValue)
            continue;
        const auto index = uint32_t(expression.valueIndex);
        // For external values data[3] holds the type of the value, which tells whether the slot
        // contains a mesh or a renderer.
        if (expression.data[3] == kVFXValueMesh)
            prepareMesh(dynamic_object_cast<Mesh>(values.GetObjectEntry(index).object));
        if (expression.data[3] != kVFXValueSkinnedMeshRenderer)
            continue;
        auto* const renderer = dynamic_object_cast<SkinnedMeshRenderer>(values.GetObjectEntry(index).object);
        if (!renderer)
            continue;
        if (readsSkinned)
        {
            // The mesh is prepared along with the renderer, because streams other than 0 are read
            // from it.
            prepareMesh(renderer->GetMesh());
            // The compute targets are added to those already set, so targets requested elsewhere
            // stay in force.
            renderer->SetVertexBufferTarget(renderer->GetVertexBufferTarget() |
                                            int32_t(GetGraphicsCaps().m_ComputeBufferTargets));
        }
        // The cache is looked up only if some expression reads root matrices; otherwise the
        // pointer is null and the matrices aren't computed.
        if (VFXSkinnedMeshCache* cache = readsRoots ? values.GetSkinnedMeshCache(index) : nullptr)
            PrepareRootMatrices(*renderer, *cache, frame);
    }
}
