#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Textures.h"
#include "ScriptClasses/Tilemaps.h"

#include <cstdio>

// Calls that no script class has, each with what it gives. Every number is another one, so that none can take the place
// of its neighbour.

using namespace QuarnEngine;

namespace
{
std::string Tell(float number)
{
    char text[32];
    std::snprintf(text, sizeof text, "%.4g", double(number));
    return text;
}
std::string Tell(int32_t number)
{
    return std::to_string(number);
}
std::string Tell(uint16_t number)
{
    return std::to_string(number);
}
std::string Tell(const Vector2& v)
{
    return Tell(v.x) + ' ' + Tell(v.y);
}
std::string Tell(const Vector3& v)
{
    return Tell(v.x) + ' ' + Tell(v.y) + ' ' + Tell(v.z);
}
std::string Tell(const Vector3Int& v)
{
    return Tell(v.x) + ' ' + Tell(v.y) + ' ' + Tell(v.z);
}
std::string Tell(const Vector4& v)
{
    return Tell(v.x) + ' ' + Tell(v.y) + ' ' + Tell(v.z) + ' ' + Tell(v.w);
}
std::string Tell(const Color& c)
{
    return Tell(c.r) + ' ' + Tell(c.g) + ' ' + Tell(c.b) + ' ' + Tell(c.a);
}
std::string Tell(const Keyframe& key)
{
    return Tell(Vector4{key.time, key.value, key.inTangent, key.outTangent}) + ' ' + Tell(key.weightedMode) + ' ' +
           Tell(Vector2{key.inWeight, key.outWeight});
}
/// Of arrays and lists.
template <class T>
requires requires(T* values)
{
    values->begin();
}
std::string Tell(T* values)
{
    std::string text;
    for (const auto& value : *values)
        text += (text.empty() ? "" : ", ") + Tell(value);
    return text;
}

template <class T>
Array<T>* MakeArray(std::initializer_list<T> values)
{
    Array<T>* array = Array<T>::New(values.size());
    std::copy(values.begin(), values.end(), array->begin());
    return array;
}

/// Calls, and compares the result. It says which call is wrong.
template <Scripting::CallName kName, class Result, class... A>
void Gives(std::string_view expected, const A&... arguments)
{
    const std::string text = Tell(CallEngine<kName, Result>(arguments...));
    if (text != expected)
        Throw<System::InvalidOperationException>(std::string(kName.text) + " gives " + text);
}

#define CALL "QuarnEngine.AnimationCurve::"
void CheckCurves()
{
    auto* curve = New<AnimationCurve>(std::initializer_list<Keyframe>{{0, 1}, {1, 6, 7, 8, 3, 0.9F, 0.1F}, {2, 0}});
    Gives<CALL "GetKey_Injected", Keyframe>("1 6 7 8 3 0.9 0.1", curve, 1);
    Gives<CALL "MoveKey_Injected", int32_t>("2", curve, 1, Keyframe{3, 5, 6, 7, 1, 0.2F, 0.3F});
    Gives<CALL "GetKey_Injected", Keyframe>("3 5 6 7 1 0.2 0.3", curve, 2);
    CallEngine<CALL "ClearKeys">(curve);
    Gives<CALL "get_length", int32_t>("0", curve);
}
#undef CALL

#define CALL "QuarnEngine.Camera::"
void CheckCameras()
{
    Gives<CALL "FieldOfViewToFocalLength", float>("10.39", 60.0F, 12.0F);
    Gives<CALL "FocalLengthToFieldOfView", float>("60", 10.3923F, 12.0F);
    Gives<CALL "VerticalToHorizontalFieldOfView", float>("91.49", 60.0F, 16 / 9.0F);
    Gives<CALL "HorizontalToVerticalFieldOfView", float>("60", 91.4928F, 16 / 9.0F);
}
#undef CALL

#define CALL "QuarnEngine.BillboardAsset::"
void CheckBillboards()
{
    auto* asset = New<BillboardAsset>();
    CallEngine<CALL "Internal_Create">(asset);
    CallEngine<CALL "SetImageTexCoords">(asset, MakeArray<Vector4>({{1, 2, 3, 4}, {5, 6, 7, 8}}));
    Gives<CALL "GetImageTexCoords", Array<Vector4>*>("1 2 3 4, 5 6 7 8", asset);
    auto* vertices = New<List<Vector2>>();
    vertices->Add({1, 2});
    vertices->Add({3, 4});
    CallEngine<CALL "SetVerticesInternalList">(asset, vertices);
    Gives<CALL "GetVertices", Array<Vector2>*>("1 2, 3 4", asset);
    CallEngine<CALL "SetIndices">(asset, MakeArray<uint16_t>({4, 5, 6}));
    Gives<CALL "GetIndices", Array<uint16_t>*>("4, 5, 6", asset);
}
#undef CALL

#define CALL "QuarnEngine.GridLayout::"
void CheckGrids()
{
    auto* grid = New<GameObject>("grid")->AddComponent<Grid>();
    grid->GetTransform()->SetPosition({10, 20, 0});
    grid->SetCellSize({2, 3, 4});
    grid->SetCellGap({0.5F, 0, 0});
    Gives<CALL "CellToLocal_Injected", Vector3>("5 6 12", grid, Vector3Int{2, 2, 3});
    Gives<CALL "LocalToCell_Injected", Vector3Int>("2 2 3", grid, Vector3{5.1F, 6.1F, 12.1F});
    Gives<CALL "LocalToCellInterpolated_Injected", Vector3>("1 0.5 2", grid, Vector3{2.5F, 1.5F, 8});
    Gives<CALL "WorldToLocal_Injected", Vector3>("1 2 3", grid, Vector3{11, 22, 3});
    for (int32_t swizzle = 0; swizzle < 6; ++swizzle)
    {
        const auto turned = CallEngine<"QuarnEngine.Grid::Swizzle_Injected", Vector3>(swizzle, Vector3{1, 2, 3});
        Gives<"QuarnEngine.Grid::InverseSwizzle_Injected", Vector3>("1 2 3", swizzle, turned);
    }
}
#undef CALL

#define CALL "QuarnEngine.LineRenderer::"
void CheckLines()
{
    auto* line = New<GameObject>("line")->AddComponent<LineRenderer>();
    line->SetPositions(MakeArray<Vector3>({{0, 0, 0}, {1, 0.01F, 0}, {2, 0, 0}, {2, 2, 0}}));
    CallEngine<CALL "Simplify">(line, 0.1F);
    CallEngine<CALL "SetPosition_Injected">(line, 2, Vector3{4, 5, 6});
    Array<Vector3>* positions = Array<Vector3>::New(3);
    Gives<CALL "GetPositions", int32_t>("3", line, positions);
    if (Tell(positions) != "0 0 0, 2 0 0, 4 5 6")
        Throw<System::InvalidOperationException>("GetPositions fills in " + Tell(positions));
}
#undef CALL

#define CALL "QuarnEngine.Cubemap::"
void CheckCubes()
{
    auto* cube = New<Cubemap>();
    CallEngine<CALL "Internal_CreateImpl", bool>(cube, 2, 1, GraphicsFormat::kRGBA8_UNorm, 0, 0U, (void*)nullptr);
    constexpr int32_t kFace = 4, kMip = 0;
    CallEngine<CALL "SetPixels">(cube, MakeArray<Color>({{0, 0, 0, 1}, {1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}}),
                                 kFace, kMip);
    Gives<CALL "GetPixelImpl_Injected", Color>("0 1 0 1", cube, kFace, kMip, 0, 1);
    Gives<CALL "GetPixels", Array<Color>*>("0 0 0 1, 1 0 0 1, 0 1 0 1, 0 0 1 1", cube, kFace, kMip);
}
#undef CALL

const auto s_CallTable = Class<void>("Game.CallTable")
                             .StaticMethod("CheckCurves", &CheckCurves)
                             .StaticMethod("CheckCameras", &CheckCameras)
                             .StaticMethod("CheckBillboards", &CheckBillboards)
                             .StaticMethod("CheckGrids", &CheckGrids)
                             .StaticMethod("CheckLines", &CheckLines)
                             .StaticMethod("CheckCubes", &CheckCubes);
} // namespace
