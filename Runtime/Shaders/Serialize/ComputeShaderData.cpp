/*
 * Moves compiled compute shaders between memory and files, with one Transfer per type that serves
 * reading, writing and the other passes alike. ComputeShaderPlatformVariant is the entry, and the
 * transfer descends from it through kernel parents and kernels to their resources. Data of older
 * versions is read in its old shape and rebuilt at once into the current one, so later code sees a
 * single layout. The order of the calls is the order in the stream.
 */
#include "Runtime/Shaders/Serialize/ComputeShaderData.h"

#include "Runtime/Serialize/SerializeOrderedMap.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"
#include "Runtime/Shaders/SerializeFastPropertyName.h"

#include <algorithm>

template <class TransferFunction>
void ComputeShaderParam::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(name, "name");
    transfer.Transfer(type, "type");
    transfer.Transfer(offset, "offset");
    transfer.Transfer(arraySize, "arraySize");
    transfer.Transfer(rowCount, "rowCount");
    transfer.Transfer(colCount, "colCount");
}

template <class TransferFunction>
void ComputeShaderCB::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(name, "name");
    transfer.Transfer(byteSize, "byteSize");
    transfer.Transfer(params, "params");
}

template <class TransferFunction>
void ComputeShaderResource::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(name, "name");
    transfer.Transfer(generatedName, "generatedName");
    transfer.Transfer(bindPoint, "bindPoint");
    transfer.Transfer(samplerBindPoint, "samplerBindPoint");
    TransferEnum(transfer, texDimension, "texDimension");
}

template <class TransferFunction>
void ComputeShaderBuiltinSampler::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(sampler, "sampler");
    transfer.Transfer(bindPoint, "bindPoint");
}

template <class TransferFunction>
void ComputeThreadGroupSize::Transfer(TransferFunction& transfer)
{
    // The three fields travel as one array, filled beforehand for writing and copied back after
    // reading. The count comes from the file, hence the limit: an array of two sets x and y and
    // leaves z as it was, and a fourth element is ignored.
    uint32_t* const axes[] = {&x, &y, &z};
    dynamic_array<uint32_t> sizes({x, y, z}, kMemTempAlloc);
    transfer.TransferArray(sizes);
    if constexpr (TransferFunction::kIsReading)
        for (size_t i = 0; i < std::min(sizes.size(), std::size(axes)); ++i)
            *axes[i] = sizes[i];
}

template <class TransferFunction>
void ComputeShaderKernel::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    // Version 1 has no parent to carry the name, so it is kept here until AddLegacyKernel passes
    // it on.
    if (transfer.IsVersionSmallerOrEqual(1))
        transfer.Transfer(legacyName, "name");
    transfer.Transfer(cbVariantIndices, "cbVariantIndices");
    transfer.Transfer(cbs, "cbs");
    transfer.Transfer(textures, "textures");
    transfer.Transfer(builtinSamplers, "builtinSamplers");
    transfer.Transfer(inBuffers, "inBuffers");
    transfer.Transfer(outBuffers, "outBuffers");
    transfer.Transfer(code, "code", kMetaHidden);
    transfer.Transfer(threadGroupSize, "threadGroupSize");
    transfer.Transfer(requirements, "requirements");
}

template <class TransferFunction>
void ComputeShaderKernelParent::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(3);
    transfer.Transfer(name, "name");
    if (transfer.IsVersionSmallerOrEqual(2))
    {
        // Up to version 2 each keyword combination owns its program. The map is flattened into a
        // list of programs and a list of indices into it, the form in which several combinations
        // can share a program.
        std::map<core::string, ComputeShaderKernel> variants; // by their keywords
        transfer.Transfer(variants, "variantMap");
        for (auto& [keywords, kernel] : variants)
        {
            // The index is taken before the kernel is appended, so it is the place the kernel is
            // about to get: the first pair gets 0, the second 1.
            variantIndices.emplace_back(keywords, uint32_t(uniqueVariants.size()));
            uniqueVariants.push_back(std::move(kernel));
        }
    }
    else
    {
        transfer.Transfer(uniqueVariants, "uniqueVariants");
        transfer.Transfer(variantIndices, "variantIndices");
    }
    // Only version 1 uses the old name. Version 2 has the new one already, though its variants are
    // still a map.
    transfer.Transfer(globalKeywords, transfer.IsVersionSmallerOrEqual(1) ? "validKeywords" : "globalKeywords");
    transfer.Transfer(localKeywords, "localKeywords");
    transfer.Transfer(dynamicKeywords, "dynamicKeywords");
}

/// Before kernels had variants, they knew their constant buffers by their order.
static void AddLegacyKernel(ComputeShaderKernel&& kernel, dynamic_array<ComputeShaderKernelParent>& kernels)
{
    // The kernel's buffers are in the same order as the variant's, so three of them get the
    // indices 0, 1 and 2.
    for (uint32_t i = 0; i < kernel.cbs.size(); ++i)
        kernel.cbVariantIndices.push_back(i);
    ComputeShaderKernelParent& parent = kernels.emplace_back();
    // The name must be taken before the next line moves the kernel away.
    parent.name = kernel.legacyName;
    parent.uniqueVariants.push_back(std::move(kernel));
    parent.variantIndices.emplace_back(core::string(), 0U);
}

template <class TransferFunction>
void ComputeShaderPlatformVariant::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    // A local copy serves both directions: it holds the field's value for writing, and after
    // reading it is converted back.
    auto renderer = int32_t(targetRenderer); // stored with a sign
    transfer.Transfer(renderer, "targetRenderer");
    targetRenderer = GfxDeviceType(renderer);
    transfer.Transfer(targetLevel, "targetLevel");
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        dynamic_array<ComputeShaderKernel> legacyKernels(kMemTempAlloc);
        transfer.Transfer(legacyKernels, "kernels");
        for (ComputeShaderKernel& kernel : legacyKernels)
            AddLegacyKernel(std::move(kernel), kernels);
    }
    else
    {
        transfer.Transfer(kernels, "kernels");
    }
    transfer.Transfer(constantBuffers, "constantBuffers");
    transfer.Transfer(resourcesResolved, "resourcesResolved");
    // The bool before this takes a single byte, so padding is needed for whatever follows to start
    // aligned.
    transfer.Align();
}

// The templates are defined in this source file, so other files can link only against the
// transfers instantiated here. The nested types are instantiated along with them.
template void ComputeShaderPlatformVariant::Transfer(StreamedBinaryWrite&);
template void ComputeShaderPlatformVariant::Transfer(StreamedBinaryRead&);
template void ComputeShaderPlatformVariant::Transfer(PPtrRemapTransfer&);
template void ComputeShaderPlatformVariant::Transfer(TypeTreeGenerator&);
template void ComputeShaderPlatformVariant::Transfer(SafeBinaryRead&);
