/*
 * Plays random stories of compute commands on the graphics device and on a model in plain C++, and
 * compares the two when a story ends. A step acts on the device at once or is recorded in the
 * command buffer, and gives Workshop::Happen an effect that does the same to the model. Effects of
 * recorded steps wait in `later` and are replayed in order after a run of the command buffer, so
 * the two must be filled and cleared together. The model knows buffers by numbers that do not come
 * back within a story, which tells a destroyed buffer from its successor.
 */
#include "GameData/ComputeShader.h"
#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/RenderingOnAllDevices.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <array>
#include <functional>
#include <gtest/gtest.h>
#include <list>
#include <map>

// Kernels count with buffers and a texture is cleared, some of it at once and some when a command buffer runs, beside a
// naive model. Read-backs bring what was there when it was their turn.

namespace
{
// 16 numbers of 4 bytes are 64 bytes, just what a texture of 4 x 4 pixels holds in RGBA8. That is
// why `Numbers` can stand for the picture as well as for a buffer.
constexpr int kBufferCount = 3, kLength = 16;
using Numbers = std::array<uint32_t, kLength>;

/// What all commands have done so far.
struct Model
{
    /// Null once it is destroyed.
    Numbers* Find(int buffer)
    {
        // Looks without `buffers[buffer]`, which would bring a destroyed buffer back as zeros.
        const auto found = buffers.find(buffer);
        return found == buffers.end() ? nullptr : &found->second;
    }

    std::map<int, Numbers> buffers; ///< by a number that each has for itself
    Numbers picture = {};
    int factor = 1, sum = 0;
    // These hold the model's own numbers, not places in Workshop::buffers. A kernel bound to
    // buffer 0 stays bound to it after buffer 3 has taken its place, and then finds nothing.
    int numbers[2] = {0, 0}; ///< the buffer that each kernel reads
    int results[2] = {1, 1}; ///< that it writes
};

/// Asked for now, looked at later.
struct Awaited
{
    // `array` points into `seen` of the same object, so an Awaited must stay where it was made; a
    // copy would still point at the old one. Zeros on both sides agree as long as a recorded
    // read-back has not run.
    Numbers seen = {}, expected = {};
    ReadbackNativeArrayData array = {seen.data(), sizeof(seen)};
};

// The values go to the shader as kernel indices, so their order must be that of the kernels in the
// compute file.
enum Kernel : int32_t
{
    kCount,
    kMix
};

struct Workshop
{
    Workshop()
    {
        ReadStored(shader, GameData::ComputeShader("Numbers", GameData::ReadComputeFile(NUMBERS_FILE)));
        shader.AwakeFromLoad(kAwakeFromFile);
        RenderTextureDesc desc;
        desc.width = desc.height = 4;
        desc.depthStencilFormat = kFormatNone;
        picture.SetRenderTextureDesc(desc);
        picture.Create();
    }
    ~Workshop() { commands.Release(); }

    GfxBufferID GetID(int index) const { return buffers[index]->GetBufferID(); }
    /// The one before is destroyed, whoever still has its number.
    void MakeBuffer(int index)
    {
        // The slot is empty only before the first story. Later the device buffer is released
        // explicitly, as dropping the reference alone would leave it alive for another holder.
        if (buffers[index])
            buffers[index]->ReleaseDeviceBuffer();
        auto* const created = NewWithLabel<GraphicsBuffer>(
            kMemUtility, kLength, sizeof(uint32_t), kGfxBufferStructured | kGfxBufferSurface | kGfxBufferCopyTarget,
            kGfxBufferModeImmutable);
        buffers[index] = SharedObjectRef<GraphicsBuffer>(created);
        // The slot has its own reference by now, so giving up the first one leaves the slot as
        // owner, and `created` can still be used below.
        created->Release();
        // In Begin, `present` is -1, which is no key, so nothing is erased. Later this makes Find
        // return null for the old number, and waiting effects that name it do nothing.
        model.buffers.erase(present[index]);
        Numbers& numbers = model.buffers[present[index] = nextBuffer++];
        // The start values show where a number came from: the buffer in place 2 starts with 200 to
        // 215.
        for (int i = 0; i < kLength; ++i)
            numbers[size_t(i)] = uint32_t(index * 100 + i);
        created->SetData(numbers.data(), sizeof(numbers), 0);
    }

    /// As nobody has touched it.
    void Begin()
    {
        // The objects live through all stories, so whatever a story can change is set back here,
        // in the model and on the device alike. FindFault has waited for the read-backs of the
        // story before; otherwise they could still write into the list that is cleared next.
        model = {};
        awaited.clear();
        commands.Clear();
        later.clear();
        std::ranges::fill(present, -1);
        // Counting from 0 gives the first three buffers the numbers 0, 1 and 2, equal to their
        // places. The defaults of Model, with both kernels reading 0 and writing 1, rely on that
        // and match the bindings made below.
        nextBuffer = 0;
        for (int i = 0; i < kBufferCount; ++i)
            MakeBuffer(i);
        // The shader keeps its parameters from the last story, so it needs the model's defaults
        // again.
        shader.SetInt(factorName, 1);
        shader.SetInt(sumName, 0);
        for (const int32_t kernel : {kCount, kMix})
        {
            shader.SetBuffer(kernel, numbersName, GetID(0));
            shader.SetBuffer(kernel, resultsName, GetID(1));
        }
        Clear(0);
        model.picture.fill(GetPixel(0));
    }

    static void Run(Model& model, Kernel kernel, int groups)
    {
        const Numbers* const source = model.Find(model.numbers[kernel]);
        Numbers* const destination = model.Find(model.results[kernel]);
        // If either buffer is destroyed, the model takes the dispatch as having no effect at all.
        if (!source || !destination)
            return;
        const Numbers numbers = *source;
        Numbers& results = *destination;
        const auto factor = uint32_t(model.factor);
        // A group handles four numbers, so `groups` may be 4 at most. With a result of 100, a
        // number of 5, factor 3 and sum 2, kCount gives 100 * 3 + 5 + 2 = 307, and kMix gives 100
        // ^ 15 = 107. The arithmetic is unsigned and wraps at 32 bits.
        for (size_t i = 0; i < size_t(groups) * 4; ++i)
            results[i] = kernel == kMix ? results[i] ^ numbers[i] * factor
                                        : results[i] * factor + numbers[i] + uint32_t(model.sum);
    }

    // Bit 0 is red and bit 1 is green, each fully on or off, so that no rounding can come between
    // GetColor and GetPixel. Value 2 is the color (0, 1, 0, 1) and the pixel 0xFF00FF00, with red
    // in the lowest byte.
    static ColorRGBAf GetColor(int value) { return {float(value & 1), float(value >> 1 & 1), 0, 1}; }
    static uint32_t GetPixel(int value) { return 0xFF000000 | (value & 1 ? 0xFF : 0) | (value & 2 ? 0xFF00 : 0); }
    void Clear(int value) const
    {
        RenderTexture::SetActive(&picture);
        GetGfxDevice()->Clear(kGfxClearColor, GetColor(value), 1, 0);
        RenderTexture::SetActive(nullptr);
    }

    /// Now, or when the command buffer runs.
    void Happen(bool isLater, const std::function<void(Model&)>& effect)
    {
        // The caller's effect is copied and may run long after the step has returned, and more
        // than once. It must capture its values by copy, and refer only to what lives as long as
        // the story.
        if (isLater)
            later.push_back(effect);
        else
            effect(model);
    }

    const FastPropertyName factorName{"_Factor"}, sumName{"_Sum"}, numbersName{"_Numbers"}, resultsName{"_Results"};
    ComputeShader& shader = *MakeObject<ComputeShader>();
    RenderTexture& picture = *MakeObject<RenderTexture>();
    SharedObjectRef<GraphicsBuffer> buffers[kBufferCount];
    int present[kBufferCount] = {}; ///< their numbers in the model
    // Only goes up within a story. When the buffer in place 0 is replaced first, its number
    // changes from 0 to 3.
    int nextBuffer = 0;
    Model model;
    // A list, because read-backs and effects keep the addresses of its elements while more are
    // added; a growing vector would move them.
    std::list<Awaited> awaited;
    RenderingCommandBuffer& commands = *NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
    std::vector<std::function<void(Model&)>> later;
};

/// With `isLater` the command buffer gets it.
void (*const kSteps[])(Workshop& workshop, ToldStory& story, bool isLater) = {
    [](Workshop& workshop, ToldStory& story, bool isLater)
    {
        // Sets one of the two parameters that the model's kernels calculate with. Dispatches see
        // the value that holds when their turn comes, not the one at recording.
        const bool isFactor = story.Toss();
        const int value = story.Pick(7);
        story.Tell("  %s: %d", isFactor ? "the factor" : "the sum", value);
        const FastPropertyName name = isFactor ? workshop.factorName : workshop.sumName;
        if (isLater)
            workshop.commands.AddSetComputeParam(workshop.shader.GetInstanceID(), name, ComputeValue::kInt, &value,
                                                 sizeof(value));
        else
            workshop.shader.SetInt(name, value);
        workshop.Happen(isLater, [=](Model& model) { (isFactor ? model.factor : model.sum) = value; });
    },
    [](Workshop& workshop, ToldStory& story, bool isLater)
    {
        const int kernel = story.Pick(2), buffer = story.Pick(kBufferCount);
        story.Tell("  kernel %d reads %d", kernel, buffer);
        if (isLater)
            workshop.commands.AddSetComputeBufferParam(workshop.shader.GetInstanceID(), kernel, workshop.numbersName,
                                                       workshop.GetID(buffer));
        else
            workshop.shader.SetBuffer(kernel, workshop.numbersName, workshop.GetID(buffer));
        // `own` is fixed now, as is the buffer ID in the command. If the place gets another buffer
        // before the command buffer runs, both still mean the old one.
        workshop.Happen(isLater,
                        [kernel, own = workshop.present[buffer]](Model& model) { model.numbers[kernel] = own; });
    },
    [](Workshop& workshop, ToldStory& story, bool isLater)
    {
        const int kernel = story.Pick(2), buffer = story.Pick(kBufferCount);
        story.Tell("  kernel %d writes %d", kernel, buffer);
        if (isLater)
            workshop.commands.AddSetComputeBufferParam(workshop.shader.GetInstanceID(), kernel, workshop.resultsName,
                                                       workshop.GetID(buffer));
        else
            workshop.shader.SetBuffer(kernel, workshop.resultsName, workshop.GetID(buffer));
        workshop.Happen(isLater,
                        [kernel, own = workshop.present[buffer]](Model& model) { model.results[kernel] = own; });
    },
    [](Workshop& workshop, ToldStory& story, bool isLater)
    {
        // One to four groups, which cover 4, 8, 12 or all 16 numbers; the rest of the buffer must
        // stay as it was.
        const int kernel = story.Pick(2), groups = 1 + story.Pick(kLength / 4);
        story.Tell("  run kernel %d, %d groups", kernel, groups);
        if (isLater)
            workshop.commands.AddDispatchCompute(workshop.shader.GetInstanceID(), kernel, groups, 1, 1);
        else
            workshop.shader.Dispatch(kernel, groups, 1, 1);
        workshop.Happen(isLater, [=](Model& model) { Workshop::Run(model, Kernel(kernel), groups); });
    },
    [](Workshop& workshop, ToldStory& story, bool isLater)
    {
        const int value = story.Pick(4);
        story.Tell("  clear the texture: %d", value);
        if (isLater)
        {
            // The recorded clear needs its target recorded in front of it, as Workshop::Clear
            // makes the texture active first.
            workshop.commands.AddSetRenderTarget(RenderTargetIdentifier::Of(workshop.picture.GetInstanceID()), {}, {});
            workshop.commands.AddClearRenderTarget(kGfxClearColor, Workshop::GetColor(value), 1, 0);
        }
        else
            workshop.Clear(value);
        workshop.Happen(isLater, [=](Model& model) { model.picture.fill(Workshop::GetPixel(value)); });
    },
    [](Workshop& workshop, ToldStory& story, bool isLater)
    {
        const int buffer = story.Pick(kBufferCount), first = story.Pick(kLength);
        // The range stays within the buffer: from place 12 on, 1 + Pick(4) gives one to four
        // numbers, ending at 16 at the latest.
        const std::vector<uint32_t> numbers(size_t(1 + story.Pick(kLength - first)), uint32_t(story.Pick(1000)));
        const size_t size = numbers.size() * sizeof(uint32_t), offset = size_t(first) * sizeof(uint32_t);
        story.Tell("  set %zu numbers of %d from %d", numbers.size(), buffer, first);
        if (isLater)
            workshop.commands.AddSetGraphicsBufferData(workshop.GetID(buffer), numbers.data(), size, offset);
        else
            workshop.buffers[buffer]->SetData(numbers.data(), size, offset);
        // The effect takes its own copy of `numbers`, since the vector is gone when a recorded
        // step is replayed.
        workshop.Happen(isLater,
                        [=, own = workshop.present[buffer]](Model& model)
                        {
                            if (Numbers* const all = model.Find(own))
                                std::ranges::copy(numbers, all->begin() + first);
                        });
    },
    [](Workshop& workshop, ToldStory& story, bool isLater)
    {
        const int source = story.Pick(kBufferCount), destination = story.Pick(kBufferCount);
        // A buffer is not copied onto itself; such a step does nothing and tells nothing.
        if (source == destination)
            return;
        story.Tell("  copy %d to %d", source, destination);
        if (isLater)
            workshop.commands.AddCopyBuffer(workshop.GetID(source), workshop.GetID(destination));
        else
            GetGfxDevice()->CopyBuffer(workshop.GetID(source), workshop.GetID(destination));
        workshop.Happen(isLater,
                        [from = workshop.present[source], to = workshop.present[destination]](Model& model)
                        {
                            // The copy needs both ends. If one has been destroyed since recording,
                            // the other keeps its numbers.
                            if (model.Find(from) && model.Find(to))
                                *model.Find(to) = *model.Find(from);
                        });
    },
    [](Workshop& workshop, ToldStory& story, bool isLater)
    {
        // One choice more than there are buffers: 3 stands for the texture.
        const int buffer = story.Pick(kBufferCount + 1);
        story.Tell("  look at %d", buffer);
        Awaited& awaited = workshop.awaited.emplace_back();
        AsyncGPUReadbackManager& manager = AsyncGPUReadbackManager::Get();
        const TextureRegion all = TextureRegion::OfLevel(workshop.picture, 0);
        if (buffer == kBufferCount && isLater)
            workshop.commands.AddRequestAsyncReadback(workshop.picture, all, kFormatRGBA8_UNorm,
                                                      {nullptr, &awaited.array});
        else if (buffer == kBufferCount)
            manager.RequestTexture(&workshop.picture, all, kFormatRGBA8_UNorm, &awaited.array);
        else if (isLater)
            workshop.commands.AddRequestAsyncReadback(workshop.GetID(buffer), sizeof(Numbers), sizeof(Numbers), 0,
                                                      {nullptr, &awaited.array});
        else
            manager.RequestBuffer(workshop.GetID(buffer), sizeof(Numbers), sizeof(Numbers), 0, &awaited.array);
        // -1 marks the picture, as the numbers of buffers start at 0.
        const int own = buffer == kBufferCount ? -1 : workshop.present[buffer];
        workshop.Happen(isLater,
                        [=, &awaited](Model& model)
                        {
                            // Notes the model's numbers at the moment of the request, so later
                            // steps do not change what is expected. When a recorded request runs
                            // again, the last run counts. If the buffer is gone, `expected` stays
                            // as it was, and `seen` must, too.
                            if (const Numbers* const numbers = own < 0 ? &model.picture : model.Find(own))
                                awaited.expected = *numbers;
                        });
    },
    [](Workshop& workshop, ToldStory& story, bool)
    {
        // This happens at once even when the step is told for later, which is how recorded
        // commands come to name buffers that no longer exist when they run.
        const int buffer = story.Pick(kBufferCount);
        story.Tell("  %d is destroyed, and another takes its place", buffer);
        workshop.MakeBuffer(buffer);
    },
};

struct ComputeStoriesTest : OffscreenCompute, RenderingOnAllDevices
{
    std::string FindFault();

    Workshop workshop;
};

std::string ComputeStoriesTest::FindFault()
{
    const auto compare = [](const Numbers& seen, const Numbers& expected, const std::string& what) -> std::string
    {
        // Both arrays have the same length, so reaching the end of one means that all numbers
        // agree. Otherwise only the first difference is told.
        const auto [number, other] = std::ranges::mismatch(seen, expected);
        if (number == seen.end())
            return "";
        return what + ": number " + std::to_string(number - seen.begin()) + " is " + std::to_string(*number) +
               ", not " + std::to_string(*other) + "\n";
    };
    std::string fault;
    // Must come before the comparison, because `seen` is filled only when a read-back completes.
    AsyncGPUReadbackManager::Get().Shutdown(); // waits for all, and keeps nothing of the device
    for (const Awaited& awaited : workshop.awaited)
        fault += compare(awaited.seen, awaited.expected, "looked at");
    for (int i = 0; i < kBufferCount; ++i)
    {
        Numbers seen;
        workshop.buffers[i]->GetData(seen.data(), sizeof(seen), 0);
        fault += compare(seen, workshop.model.buffers[workshop.present[i]], std::to_string(i));
    }
    return fault;
}
} // namespace

TEST_P(ComputeStoriesTest, KernelsRunInTheirTurn)
{
    TellStories({.count = 100, .length = 30},
                [&](ToldStory& story)
                {
                    workshop.Begin();
                    while (story.NextStep())
                    {
                        // Of ten choices, 0 and 1 run the command buffer, 2 to 5 take a step at
                        // once, and 6 to 9 record one.
                        const int who = story.Pick(10);
                        if (who > 1)
                        {
                            story.Tell(who > 5 ? "for later:" : "at once:");
                            story.Pick(kSteps)(workshop, story, who > 5);
                            continue;
                        }
                        story.Tell(who == 0 ? "the buffer runs" : "the buffer runs, and is cleared");
                        ExecuteCommandBufferNow(workshop.commands, kGraphicsQueue);
                        // After a 0 the commands stay recorded, and so do their effects. A
                        // recorded kCount with factor 1, sum 2 and a number of 5 thus turns 100
                        // into 107 in the first run and into 114 in the second, if nothing comes
                        // between.
                        for (const auto& effect : workshop.later)
                            effect(workshop.model);
                        if (who == 1)
                        {
                            workshop.commands.Clear();
                            workshop.later.clear();
                        }
                    }
                    // FindFault runs first, so the text taken from the log includes what the
                    // waiting and reading there have logged. Taking it also keeps it out of the
                    // next story.
                    const std::string fault = FindFault(), said = log.TakeText().c_str();
                    return said.ends_with(" is not set\n") ? fault : fault + said; // by kernels without their buffers
                });
}
INSTANTIATE_ON_ALL_DEVICES(ComputeStoriesTest);
