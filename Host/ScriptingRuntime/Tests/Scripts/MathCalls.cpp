#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"

#include <atomic>
#include <thread>

// Values that the player computes or keeps for scripts.

using namespace QuarnEngine;

namespace
{

bool IsNear(float a, float b)
{
    return std::abs(a - b) < 0.0001F;
}
bool IsNear(const Vector3& a, const Vector3& b)
{
    return (a - b).Length() < 0.0001F;
}
Vector3 Turn(const Quaternion& q, const Vector3& v)
{
    const Quaternion turned = q * Quaternion{v.x, v.y, v.z, 0} * Quaternion{-q.x, -q.y, -q.z, q.w};
    return {turned.x, turned.y, turned.z};
}

void CheckCurves()
{
    auto* curve = New<AnimationCurve>();
    curve->SetKeys(Array<Keyframe>::New({{2, 5}, {1, 3}, {NAN, 4}}));
    Expect(curve->GetKeys()->Length() == 2 && (*curve->GetKeys())[0].value == 3);
    Expect(curve->Evaluate(1.5F) == 4 && curve->Evaluate(9) == 5);
    Expect(curve->AddKey(2, 7) == -1 && curve->AddKey(1.5F, 4) == 1);
    curve->RemoveKey(1);
    ExpectThrows<System::IndexOutOfRangeException>([&] { curve->RemoveKey(2); });
    curve->SetWrapModes(WrapMode::kClampForever, WrapMode::kPingPong);
    Expect(IsNear(curve->Evaluate(2.25F), curve->Evaluate(1.75F)));

    static InternalCall<void*(Array<Keyframe>*)> s_Create("QuarnEngine.AnimationCurve::Internal_Create");
    static InternalCall<void(void*)> s_Destroy("QuarnEngine.AnimationCurve::Internal_Destroy");
    static InternalCall<bool(AnimationCurve*, void*)> s_Equals("QuarnEngine.AnimationCurve::Internal_Equals");
    static InternalCall<void(AnimationCurve*, void*)> s_CopyFrom("QuarnEngine.AnimationCurve::Internal_CopyFrom");
    void* other = s_Create(Array<Keyframe>::New({{1, 2}}));
    Expect(!s_Equals(curve, other) && !s_Equals(curve, nullptr));
    s_CopyFrom(curve, other);
    Expect(s_Equals(curve, other));
    s_Destroy(other);
    ExpectThrows<System::ArgumentNullException>([] { s_Equals(nullptr, nullptr); });
}

void CheckCurvesOnThreads()
{
    auto* hills = New<AnimationCurve>(std::initializer_list<Keyframe>{{0, 0}, {1, 9}, {2, 1}, {3, 7}});
    float heights[64];
    const auto getHeight = [hills](int place) { return hills->Evaluate(float(place) / 20); };
    for (int i = 0; i < 64; ++i)
        heights[i] = getHeight(i);
    std::atomic<int> wrongCount{0};
    const auto build = [&](int first)
    {
        for (int i = first; i < first + 50000; ++i)
            wrongCount += !IsNear(getHeight(i % 64), heights[i % 64]);
    };
    std::thread others[] = {std::thread(build, 13), std::thread(build, 34), std::thread(build, 55)};
    build(0);
    for (std::thread& other : others)
        other.join();
    Expect(wrongCount == 0); // none has disturbed another
}

void CheckGradients()
{
    auto* gradient = New<Gradient>();
    gradient->SetKeys({{{0, 0, 1, 0.3F}, 1}, {{1, 0, 0}, 0}}, {{0.5F, 0.5F}});
    const Color middle = gradient->Evaluate(0.5F);
    Expect(IsNear(middle.r, 0.5F) && middle.g == 0 && IsNear(middle.b, 0.5F) && middle.a == 0.5F);
    Expect((*gradient->GetColorKeys())[1].color.a == 1);
    Expect(gradient->GetAlphaKeys()->Length() == 2);

    // These change nothing.
    gradient->SetKeys({{}, {}, {}, {}, {}, {}, {}, {}, {}}, {});
    static InternalCall<void(Gradient*, void*)> s_SetAlphaKeys("QuarnEngine.Gradient::set_alphaKeys");
    s_SetAlphaKeys(gradient, nullptr);
    Expect(gradient->Evaluate(0).r == 1);
    Expect(gradient->Evaluate(NAN).a == 0);

    static InternalCall<bool(String*, Color32*)> s_Parse("QuarnEngine.ColorUtility::DoTryParseHtmlColor");
    Color32 color;
    Expect(s_Parse(String::New("#f008"), &color) && color.r == 255 && color.g == 0 && color.a == 136);
    Expect(!s_Parse(nullptr, &color) && color.g == 255);
}

void CheckRectangles()
{
    auto* offset = New<RectOffset>(1, 2, 3, 4);
    const Rect larger = offset->Add({10, 10, 100, 50}), smaller = offset->Remove({10, 10, 100, 50});
    Expect(larger.x == 9 && larger.y == 7 && larger.width == 103 && larger.height == 57);
    Expect(smaller.x == 11 && smaller.y == 13 && smaller.width == 97 && smaller.height == 43);
}

void CheckRotations()
{
    const Quaternion look = Quaternion::LookRotation({1, 0, 0});
    Expect(IsNear(Turn(look, {0, 0, 1}), {1, 0, 0}) && IsNear(Turn(look, {0, 1, 0}), {0, 1, 0}));
    Expect(IsNear(look.EulerAngles(), {0, 90, 0}));
    Expect(IsNear(Turn(Quaternion::LookRotation({0, 2, 0}), {0, 0, 1}), {0, 1, 0}));
    Expect(Quaternion::LookRotation({}).w == 1); // and a line in the log

    const Quaternion turned = Quaternion::Euler({0, 90, 90}); // about z first
    Expect(IsNear(Turn(turned, {1, 0, 0}), {0, 1, 0}) && IsNear(Turn(turned, {0, 0, 1}), {1, 0, 0}));
    Expect(IsNear(Quaternion::Slerp({}, look, 0.5F).EulerAngles(), {0, 45, 0}));
    Expect(IsNear(Quaternion::Slerp({}, look, 7).EulerAngles(), {0, 90, 0}));
    Expect(IsNear(Quaternion::Euler({-30, -90, 0}).EulerAngles(), {330, 270, 0}));
    Expect(IsNear(Turn(Quaternion::AngleAxis(90, {0, 5, 0}), {0, 0, 1}), {1, 0, 0}));
    Expect(Quaternion::AngleAxis(90, {}).w == 1);
    Expect(Vector3::Lerp({1, 0, 0}, {3, 0, 0}, 1.5F).x == 3 && Vector2::Lerp({1, 0}, {3, 0}, -1).x == 1);

    static InternalCall<void(const Quaternion*, Vector3*, float*)> s_ToAxisAngle(
        "QuarnEngine.Quaternion::Internal_ToAxisAngleRad_Injected");
    static InternalCall<void(float, const Vector3*, Quaternion*)> s_AngleAxis(
        "QuarnEngine.Quaternion::AngleAxis_Injected");
    static InternalCall<void(const Quaternion*, const Quaternion*, float, Quaternion*)> s_Lerp(
        "QuarnEngine.Quaternion::Lerp_Injected");
    Vector3 axis = {0, 0, 2};
    Quaternion q;
    float angle;
    for (const float degrees : {0.01F, 90.0F}) // slow turns tell their speed, too
    {
        s_AngleAxis(degrees, &axis, &q);
        s_ToAxisAngle(&q, &axis, &angle);
        Expect(IsNear(axis, {0, 0, 1}) && IsNear(angle * 57.29578F / degrees, 1));
    }
    const Quaternion opposite = {-q.x, -q.y, -q.z, -q.w};
    s_Lerp(&q, &opposite, 0.5F, &q); // the result may be an argument
    Expect(IsNear(q.z, 0.70710678F) && IsNear(q.w, 0.70710678F));
    const Quaternion unset = {0, 0, 0, 0};
    s_Lerp(&unset, &unset, 0.5F, &q);
    Expect(q.w == 1);
}

void CheckMatrices()
{
    static InternalCall<void(const Vector3*, const Quaternion*, const Vector3*, Matrix4x4*)> s_TRS(
        "QuarnEngine.Matrix4x4::TRS_Injected");
    static InternalCall<void(const Matrix4x4*, Matrix4x4*)> s_Inverse("QuarnEngine.Matrix4x4::Inverse_Injected");
    static InternalCall<void(const Matrix4x4*, Vector3*)> s_GetScale("QuarnEngine.Matrix4x4::GetLossyScale_Injected");
    static InternalCall<void(const Vector3*, const Vector3*, const Vector3*, Matrix4x4*)> s_LookAt(
        "QuarnEngine.Matrix4x4::LookAt_Injected");
    const Vector3 position = {1, 2, 3}, scale = {2, 2, 4}, up = {0, 1, 0}, right = {5, 2, 3};
    const Quaternion rotation;
    Matrix4x4 matrix;
    s_TRS(&position, &rotation, &scale, &matrix);
    Vector3 found;
    s_GetScale(&matrix, &found);
    Expect(IsNear(found, scale));
    s_Inverse(&matrix, &matrix);
    Expect(matrix.m[0] == 0.5F && matrix.m[12] == -0.5F && matrix.m[14] == -0.75F);
    s_LookAt(&position, &right, &up, &matrix);
    Expect(IsNear(matrix.m[8], 1) && IsNear(matrix.m[2], -1) && matrix.m[13] == 2 && matrix.m[15] == 1);

    // What a camera sees that looks along -z.
    static InternalCall<void(float, float, float, float, Matrix4x4*)> s_Perspective(
        "QuarnEngine.Matrix4x4::Perspective_Injected");
    static InternalCall<void(Array<Vector4>*, const Matrix4x4*)> s_ExtractPlanes(
        "QuarnEngine.GeometryUtility::Internal_ExtractPlanes_Injected");
    static InternalCall<bool(Array<Vector4>*, const Bounds*)> s_TestPlanes(
        "QuarnEngine.GeometryUtility::TestPlanesAABB_Injected");
    s_Perspective(90, 1, 1, 100, &matrix);
    auto* planes = Array<Vector4>::New(6);
    s_ExtractPlanes(planes, &matrix);
    s_ExtractPlanes(Array<Vector4>::New(2), &matrix);
    const struct
    {
        Bounds box;
        bool isVisible;
    } cases[] = {{{{0, 0, -10}, {1, 1, 1}}, true},
                 {{{13, 0, -10}, {1, 1, 1}}, false},
                 {{{12, 0, -10}, {1.5F, 1, 1.5F}}, true},
                 {{{0, 0, 1}, {1, 1, 1}}, false},
                 {{{0, 0, -102}, {1, 1, 1}}, false}};
    for (const auto& [box, isVisible] : cases)
        Expect(s_TestPlanes(planes, &box) == isVisible && s_TestPlanes(nullptr, &box));
}

void CheckBoxes()
{
    struct Ray
    {
        Vector3 origin, direction;
    };
    static InternalCall<bool(const Bounds*, const Vector3*)> s_Contains("QuarnEngine.Bounds::Contains_Injected");
    static InternalCall<float(const Bounds*, const Vector3*)> s_SqrDistance("QuarnEngine.Bounds::SqrDistance_Injected");
    static InternalCall<bool(const Ray*, const Bounds*, float*)> s_IntersectRay(
        "QuarnEngine.Bounds::IntersectRayAABB_Injected");
    static InternalCall<void(Array<Vector3>*, const Matrix4x4*, Bounds*)> s_CalculateBounds(
        "QuarnEngine.GeometryUtility::Internal_CalculateBounds_Injected");
    Bounds box;
    const Matrix4x4 identity;
    s_CalculateBounds(Array<Vector3>::New({{3, 0, 0}, {1, 4, 2}}), &identity, &box);
    const Vector3 corner = {3, 4, 2}, outside = {4, 5, 1};
    Expect(s_Contains(&box, &corner) && !s_Contains(&box, &outside));
    Expect(s_SqrDistance(&box, &corner) == 0 && s_SqrDistance(&box, &outside) == 2);

    float distance;
    const Ray hit = {{2, 2, -5}, {0, 0, 2}}, miss = {{0, 2, -5}, {0, 0, 2}}, away = {{2, 2, -5}, {0, 0, -1}};
    Expect(s_IntersectRay(&hit, &box, &distance) && distance == 2.5F);
    Expect(!s_IntersectRay(&miss, &box, &distance) && !s_IntersectRay(&away, &box, &distance));
}

void CheckLight()
{
#define HARMONICS "QuarnEngine.Rendering.SphericalHarmonicsL2::"
    static InternalCall<void(SphericalHarmonicsL2*, const Color*)> s_AddAmbient(HARMONICS "AddAmbientLight_Injected");
    static InternalCall<void(SphericalHarmonicsL2*, const Vector3*, const Color*)> s_AddDirectional(
        HARMONICS "AddDirectionalLightInternal_Injected");
    static InternalCall<void(SphericalHarmonicsL2*, Array<Vector3>*, Array<Color>*)> s_Evaluate(HARMONICS
                                                                                                "EvaluateInternal");
    SphericalHarmonicsL2 light;
    const Color sky = {0, 0, 0.5F}, sun = {1, 0, 0};
    const Vector3 up = {0, 1, 0};
    s_AddAmbient(&light, &sky);
    s_AddDirectional(&light, &up, &sun);
    auto* colors = Array<Color>::New(1);
    s_Evaluate(&light, Array<Vector3>::New({up, -up}), colors);
    Expect(IsNear((*colors)[0].r, 1) && (*colors)[0].b == 0.5F && (*colors)[0].a == 1);
}

void CheckNumbers()
{
    static InternalCall<int32_t(int32_t)> s_Closest("QuarnEngine.Mathf::ClosestPowerOfTwo");
    static InternalCall<int32_t(int32_t)> s_Next("QuarnEngine.Mathf::NextPowerOfTwo");
    static InternalCall<bool(int32_t)> s_Is("QuarnEngine.Mathf::IsPowerOfTwo");
    Expect(s_Closest(3) == 4 && s_Closest(5) == 4 && s_Closest(6) == 8 && s_Closest(0) == 0);
    Expect(s_Next(5) == 8 && s_Next(1024) == 1024 && s_Next(0) == 0 && s_Next(-5) == 0);
    Expect(s_Is(64) && s_Is(0) && !s_Is(65));

    static InternalCall<float(float)> s_ToLinear("QuarnEngine.Mathf::GammaToLinearSpace");
    static InternalCall<float(float)> s_ToGamma("QuarnEngine.Mathf::LinearToGammaSpace");
    for (const float value : {0.F, 0.01F, 0.5F, 1.F, 3.F})
        Expect(IsNear(s_ToGamma(s_ToLinear(value)), value));
    Expect(s_ToLinear(1) == 1 && s_ToGamma(1) == 1 && s_ToGamma(-1) == 0 && s_ToLinear(-12.92F) == -1);

    Expect(IsNear(Mathf::PerlinNoise(3, 4), 0.69F / 1.483F));

    Random::InitState(12345);
    for (const int32_t expected : {6, 6, 9, 0, 9})
        Expect(Random::Range(0, 10) == expected);
    Random::InitState(0);
    Expect(Random::GetValue() == 0.58413965F);
    Expect(IsNear(Random::OnUnitSphere().Length(), 1) && Random::InsideUnitSphere().Length() <= 1);
}

void CheckHashes()
{
    static InternalCall<void(String*, Hash128*)> s_Parse("QuarnEngine.Hash128::Parse_Injected");
    static InternalCall<String*(const Hash128*)> s_ToString("QuarnEngine.Hash128::Hash128ToStringImpl_Injected");
    static InternalCall<void(String*, Hash128*)> s_ComputeString("QuarnEngine.Hash128::ComputeFromString");
    static InternalCall<void(TrenoxArray*, int32_t, int32_t, int32_t, Hash128*)> s_ComputeArray(
        "QuarnEngine.Hash128::ComputeFromArray");
    Hash128 hash;
    s_Parse(String::New("0123456789abcdef0123456789ABCDEF"), &hash);
    Expect(s_ToString(&hash)->Utf8() == "0123456789abcdef0123456789abcdef");

    Hash128 ofText, ofArray;
    s_ComputeString(String::New("ab"), &ofText);
    s_ComputeArray(Array<uint8_t>::New({'x', 'a', 'b'}), 1, 2, 1, &ofArray);
    Expect(ofText.a == ofArray.a && ofText.b == ofArray.b);

    static InternalCall<void(String*, PropertyName*)> s_GetName(
        "QuarnEngine.PropertyNameUtils::PropertyNameFromString_Injected");
    PropertyName name;
    s_GetName(String::New("abc"), &name);
    Expect(name.id == 0x352441C2);
}

void CheckLines()
{
    auto* points = New<List<Vector2>>();
    for (const Vector2 point : {Vector2{0, 0}, {1, 0}, {2, 0}, {2, 3}})
        points->Add(point);
    auto* indices = New<List<int32_t>>();
    CallEngine<"QuarnEngine.LineUtility::GeneratePointsToKeep2D">(points, 0.1F, indices);
    Expect(indices->Count() == 3 && (*indices)[1] == 2);
    CallEngine<"QuarnEngine.LineUtility::GenerateSimplifiedPoints2D">(points, 0.1F, points);
    Expect(points->Count() == 3 && (*points)[1].x == 2 && (*points)[2].y == 3);
    List<Vector3>* const nothing = nullptr;
    ExpectThrows<System::ArgumentNullException>(
        [=] { CallEngine<"QuarnEngine.LineUtility::GenerateSimplifiedPoints3D">(nothing, 0.1F, nothing); });
}

const auto s_MathCalls = Class<void>("Game.MathCalls")
                             .StaticMethod("CheckCurves", &CheckCurves)
                             .StaticMethod("CheckCurvesOnThreads", &CheckCurvesOnThreads)
                             .StaticMethod("CheckGradients", &CheckGradients)
                             .StaticMethod("CheckRectangles", &CheckRectangles)
                             .StaticMethod("CheckRotations", &CheckRotations)
                             .StaticMethod("CheckMatrices", &CheckMatrices)
                             .StaticMethod("CheckBoxes", &CheckBoxes)
                             .StaticMethod("CheckLight", &CheckLight)
                             .StaticMethod("CheckNumbers", &CheckNumbers)
                             .StaticMethod("CheckHashes", &CheckHashes)
                             .StaticMethod("CheckLines", &CheckLines);

} // namespace
