#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Textures.h"

using namespace QuarnEngine;

namespace
{
/// Expects one texture.
void CheckFormat()
{
    auto* textures =
        CallEngine<"QuarnEngine.ResourcesAPIInternal::FindObjectsOfTypeAll", Array<Object*>*>(Type::Of<Texture>());
    Expect(textures->Length() == 1);
    auto* texture = static_cast<Texture*>((*textures)[0]);
    const GraphicsFormat format = GraphicsFormatUtility::GetFormat(texture);
    Expect(format == GraphicsFormat::kRGBA8_UNorm);
    Expect(GraphicsFormatUtility::GetFormatString(format) == "RGBA8 UNorm");
    Expect(GraphicsFormatUtility::HasAlphaChannel(format));
    Object::DestroyImmediate(texture);
    ExpectThrows<System::NullReferenceException>([=] { GraphicsFormatUtility::GetFormat(texture); });
}

void CheckPixels()
{
    auto* board = New<Texture2D>(2, 2);
    Expect(board->GetWidth() == 2 && board->GetMipmapCount() == 2 && board->IsReadable());
    const Color32 black{0, 0, 0}, white{255, 255, 255};
    board->SetPixels32(Array<Color32>::New({black, white, white, black}));
    board->SetPixel(0, 1, {1, 0, 0, 1});
    Expect(board->GetPixel(0, 1).g == 0 && board->GetPixel(1, 0).g == 1);
    board->Apply();
    Expect((*board->GetPixels32(1))[0].r > 0); // the mean
    auto* walls = New<Texture2D>(2, 2);
    auto* boards = Array<Texture2D*>::New({board, Object::Instantiate(board)});
    Expect(CallEngine<"QuarnEngine.Texture2D::PackTextures", Array<Rect>*>(walls, boards, 0, 64, false)->Length() == 2);
    Expect(walls->GetMipmapCount() == 3 && (*walls->GetPixels32(2))[0].r > 0);
    ExpectThrows<System::ArgumentException>([&] { board->SetPixels32(Array<Color32>::New({black})); });
    ExpectThrows<System::ArgumentException>([&] { board->GetPixels32(2); });
    board->Apply(true);
    ExpectThrows<System::ArgumentException>([&] { board->GetPixels32(); });
    ExpectThrows<System::ArgumentException>([] { New<Texture2D>(16385, 1); });

    constexpr void* kNoNativeTexture = nullptr;
    auto* fog = New<Texture3D>();
    Expect(CallEngine<"QuarnEngine.Texture3D::Internal_CreateImpl", bool>(fog, 2, 2, 2, 1, GraphicsFormat::kRGBA8_UNorm,
                                                                          0, 0, kNoNativeTexture));
    auto* colors = Array<Color32>::New(8);
    (*colors)[7] = white;
    CallEngine<"QuarnEngine.Texture3D::SetPixels32">(fog, colors, 0);
    Expect((*CallEngine<"QuarnEngine.Texture3D::GetPixels", Array<Color>*>(fog, 0))[7].b == 1);
    ExpectThrows<System::ArgumentException>([&] { CallEngine<"QuarnEngine.Texture3D::SetPixels32">(fog, colors, 1); });
}

/// "Wall" has its levels in a file.
void CheckStreaming()
{
    Texture2D* texture = nullptr;
    for (Texture2D* each : *Object::FindObjectsOfType<Texture2D>())
        texture = each->GetName() == "Wall" ? each : texture;
    texture->SetRequestedMipmapLevel(7);
    Expect(CallEngine<"QuarnEngine.Texture2D::get_requestedMipmapLevel", int32_t>(texture) == 2); // there is no more
    Expect(texture->GetLoadedMipmapLevel() <= 2 && Texture::GetCurrentTextureMemory() > 0);

    auto* controller = New<GameObject>("next")->AddComponent<StreamingController>();
    controller->SetPreloading(2);
    Expect(controller->IsPreloading());
    controller->CancelPreloading();
    Expect(!controller->IsPreloading());
    Object::DestroyImmediate(controller->GetGameObject());
}
const auto s_TextureCalls = Class<void>("Game.TextureCalls")
                                .StaticMethod("CheckFormat", &CheckFormat)
                                .StaticMethod("CheckPixels", &CheckPixels)
                                .StaticMethod("CheckStreaming", &CheckStreaming);
} // namespace
