/*
 * Turns the sorted parts of a canvas into batches, sub-batches and a list of copies for
 * CanvasGeometryJob. Neighbours with the same material share a batch, and those that also agree in
 * their properties share a sub-batch, which is one draw. Vertex and index places run on through
 * the whole canvas, while the indices start again from zero in each draw. A nested canvas gets a
 * batch of its own and separates those around it.
 */
#include "Modules/UI/Batching/PrepareCanvasBatches.h"

#include "Runtime/GfxDevice/ShaderPropertySheet.h"

#include <limits>

static constexpr uint32_t kMostVertices = 65535; // of a draw: indices have 16 bits

// Fills the sheet from the first part of a draw. The others are drawn with the same values, which
// is why CanFollow has to refuse parts that differ.
static void SetProperties(ShaderPropertySheet& sheet, const SplitInstruction& instruction, bool isAlwaysGamma)
{
    static const FastPropertyName s_UseClipRect("_UseClipRect"), s_SoftnessX("_UIMaskSoftnessX"),
        s_SoftnessY("_UIMaskSoftnessY"), s_AlwaysGamma("_UIVertexColorAlwaysGammaSpace"),
        s_TexelSize("_MainTex_TexelSize"), s_SampleAdd("_TextureSampleAdd"), s_ClipRect("_ClipRect"),
        s_MainTex("_MainTex"), s_AlphaTex("_AlphaTex");
    constexpr uint32_t kPropertyCount = 9;
    constexpr float kFar = std::numeric_limits<float>::infinity();
    const CanvasRenderInstruction& source = *instruction.source;
    const bool isClipped = instruction.flags & CanvasRenderInstruction::kRectClipping;
    const Rectf& rect = source.clipRect;
    sheet.Clear();
    sheet.Reserve(kPropertyCount);
    sheet.SetFloat(s_UseClipRect, isClipped);
    sheet.SetFloat(s_SoftnessX, isClipped ? source.clipSoftness.x : 0);
    sheet.SetFloat(s_SoftnessY, isClipped ? source.clipSoftness.y : 0);
    sheet.SetInt(s_AlwaysGamma, isAlwaysGamma);
    if (source.mainTexture != kNoTextureID) // else the material's texture is shown, whose size the material knows
        sheet.SetVector(s_TexelSize, source.mainTextureInfo);
    sheet.SetVector(s_SampleAdd, instruction.flags & CanvasRenderInstruction::kTextureSampleAdd ? Vector4f(1, 1, 1, 0)
                                                                                                : Vector4f(0, 0, 0, 0));
    // The shader gets corners, not a size: a rectangle at 10, 20 that is 100 wide and 50 high
    // becomes 10, 20, 110, 70. Without clipping, it reaches infinitely far.
    sheet.SetVector(s_ClipRect, isClipped ? Vector4f(rect.x, rect.y, rect.GetRight(), rect.GetBottom())
                                          : Vector4f(-kFar, -kFar, kFar, kFar));
    sheet.SetTextureBinding(s_MainTex, source.mainTexture, kTexDim2D);
    sheet.SetTextureBinding(s_AlphaTex, source.alphaTexture, kTexDim2D);
    // Comes after the last value, so that the hashes cover all of them.
    sheet.ComputeHashes();
}

/// Adds a sub-batch whose property sheet nobody else reads.
static CanvasSubBatch& AddSubBatch(CanvasBatchOutput& output)
{
    if (output.usedSubBatchCount == output.subBatches.size())
        output.subBatches.emplace_back();
    CanvasSubBatch& subBatch = output.subBatches[output.usedSubBatchCount++];
    // A sheet that something else still refers to is let go and replaced, not overwritten. The
    // returned reference holds until the next call, which may move the array.
    if (!subBatch.properties || !subBatch.properties->IsOnlyReference())
    {
        if (subBatch.properties)
            subBatch.properties->Release();
        subBatch.properties = NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader);
    }
    return subBatch;
}

// Compares with the first part of the draw and not with the one before, so that tiny differences
// in softness can't add up. The limit of 1e-10 is a distance of 0.00001.
static bool CanFollow(const SplitInstruction& first, const SplitInstruction& next)
{
    constexpr float kSameSoftness = 1e-10F; // squared
    return !next.IsNestedCanvas() && !NeedsOtherDraw(first, next) &&
           (!(first.flags & CanvasRenderInstruction::kRectClipping) ||
            SqrMagnitude(first.source->clipSoftness - next.source->clipSoftness) <= kSameSoftness);
}

/// A draw without a texture gets that of the material, if no other has replaced it.
static bool LacksTexture(const CanvasRenderInstruction& previous, const CanvasRenderInstruction& next)
{
    return (next.mainTexture == kNoTextureID && previous.mainTexture != kNoTextureID) ||
           (next.alphaTexture == kNoTextureID && previous.alphaTexture != kNoTextureID);
}

void PrepareCanvasBatches(CanvasBatchOutput& output, const CanvasDrawOrder& order, bool isAlwaysGamma,
                          dynamic_array<CanvasGeometryJob::Part>& geometry)
{
    const dynamic_array<CanvasDrawOrder::Entry>& entries = order.GetEntries();
    geometry.reserve(entries.size());
    uint32_t vertexTotal = 0, indexTotal = 0;
    const SplitInstruction* previous = nullptr; // in the same batch
    for (size_t i = 0; i < entries.size();)
    {
        const SplitInstruction& first = order.GetPart(entries[i]);
        if (first.IsNestedCanvas())
        {
            output.batches.push_back({.isNestedCanvas = true});
            previous = nullptr;
            ++i;
            continue;
        }
        // Looking at the sub-batch before is enough: once a batch has a texture, each later
        // sub-batch in it has one too. No texture followed by one stays in the batch; the reverse
        // starts a new one. The sub-batch itself is added further down, so usedSubBatchCount is
        // already its number.
        if (!previous || previous->material != first.material || LacksTexture(*previous->source, *first.source))
            output.batches.push_back({.material = first.material, .firstSubBatch = output.usedSubBatchCount});
        previous = &first;
        ++output.batches.back().subBatchCount;
        CanvasSubBatch& subBatch = AddSubBatch(output);
        SetProperties(*subBatch.properties, first, isAlwaysGamma);
        subBatch.range = {.firstIndexByte = indexTotal * uint32_t(sizeof(uint16_t)), .baseVertex = vertexTotal};
        DrawBuffersRange& range = subBatch.range;
        for (const size_t begin = i; i < entries.size(); ++i)
        {
            const SplitInstruction& next = order.GetPart(entries[i]);
            // The first part is always taken, so the outer loop moves on. After that, 65532
            // vertices and a part with 4 more would make 65536, so that part starts the next draw.
            if (i != begin && (!CanFollow(first, next) || range.vertexCount + next.vertexCount > kMostVertices))
                break;
            // Uses the counts from before this part is added. After a part with 4 vertices, the
            // next one lies 4 behind vertexTotal and its indices are raised by 4.
            geometry.push_back({next.vertices, next.indices, next.vertexCount, next.indexCount,
                                vertexTotal + range.vertexCount, indexTotal + range.indexCount, range.vertexCount});
            range.vertexCount += next.vertexCount;
            range.indexCount += next.indexCount;
        }
        vertexTotal += range.vertexCount;
        indexTotal += range.indexCount;
    }
}
