#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/AsyncGPUReadback.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;
using namespace QuarnEngine::Rendering;

namespace
{
/// Expects one texture of 4 x 2 pixels, each of 4 bytes. The first bytes count up.
void CheckReadback()
{
    auto* textures =
        CallEngine<"QuarnEngine.ResourcesAPIInternal::FindObjectsOfTypeAll", Array<Object*>*>(Type::Of<Texture2D>());
    auto* texture = static_cast<Texture*>((*textures)[0]);
    const AsyncGPUReadbackRequest request = AsyncGPUReadback::Request(texture);
    request.WaitForCompletion();
    Expect(request.IsDone() && !request.HasError() && request.GetLayerDataSize() == 32);
    Expect(static_cast<const uint8_t*>(request.GetData())[28] == 7 && !request.GetData(1));

    int32_t callCount = 0, firstByte = 0;
    const auto listen = [&](AsyncGPUReadbackRequest level)
    {
        ++callCount;
        firstByte = static_cast<const uint8_t*>(level.GetData())[4];
    };
    AsyncGPUReadback::Request(texture, listen, 1).WaitForCompletion();
    Expect(callCount == 1 && firstByte == 1);

    const AsyncGPUReadbackRequest none;
    Expect(none.IsDone() && none.HasError() && !none.GetData() && none.GetLayerDataSize() == 0);
    ExpectThrows<System::ArgumentNullException>([] { AsyncGPUReadback::Request(nullptr); });
}
const auto s_AsyncGPUReadbackCalls =
    Class<void>("Game.AsyncGPUReadbackCalls").StaticMethod("CheckReadback", &CheckReadback);
} // namespace
