/*
 * Moves the compiled functions of a ray tracing shader and their resource tables to and from
 * files, with one Transfer per struct that serves both directions. A variant hands the work down
 * to its reflection data, which goes on to the functions and the two resource scopes, and these to
 * buffers, parameters and bind points. The order of the calls and the places of Align make up the
 * binary layout, so neither can change without changing what stored bytes mean.
 */
#include "Runtime/Shaders/RayTracing/RayTracingShaderData.h"

#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"
#include "Runtime/Shaders/SerializeFastPropertyName.h"

template <class TransferFunction>
void RayTracingShaderParam::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(name, "name");
    TransferEnum(transfer, dataType, "dataType");
    transfer.Transfer(dataSize, "dataSize");
    transfer.Transfer(offset, "offset");
    transfer.Transfer(propertySheetType, "propertySheetType");
    // Version 1 numbered these types one lower, except for 0, which is the same in both: a stored
    // 3 becomes 4, a stored 0 stays 0. This must happen on reading only, or each save would raise
    // the number again.
    if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1) && propertySheetType != 0)
        ++propertySheetType;
    transfer.Transfer(arraySize, "arraySize");
    transfer.Transfer(rowCount, "rowCount");
    // A single byte was written before this, so colCount has to start at the next aligned place
    // and not right behind it.
    transfer.Align();
    transfer.Transfer(colCount, "colCount");
    transfer.Align();
}

template <class TransferFunction>
void RayTracingShaderConstantBuffer::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(name, "name");
    transfer.Transfer(byteSize, "byteSize");
    transfer.Transfer(hash, "hash");
    transfer.Transfer(params, "params");
    transfer.Align();
}

template <class TransferFunction>
void RayTracingShaderResource::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(name, "name");
    transfer.Transfer(bindPoint, "bindPoint");
    transfer.Transfer(samplerBindPoint, "samplerBindPoint");
    TransferEnum(transfer, texDimension, "texDimension");
    transfer.Transfer(rayGenMask, "rayGenMask");
    transfer.Transfer(arraySize, "arraySize");
    transfer.Transfer(multisampled, "multisampled"); // the next one follows at once
}

template <class TransferFunction>
void RayTracingShaderBuiltinSampler::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(sampler, "sampler");
    transfer.Transfer(bindPoint, "bindPoint");
}

template <class TransferFunction>
void RayTracingShaderResources::Transfer(TransferFunction& transfer)
{
    // Pads behind the list, because its elements can end at an odd byte: a resource ends with the
    // one byte of multisampled.
    const auto transferList = [&](auto& list, const char* listName)
    {
        transfer.Transfer(list, listName);
        transfer.Align();
    };
    transferList(textures, "textures");
    transferList(builtinSamplers, "builtinSamplers");
    transferList(inputBuffers, "inputBuffers");
    transferList(outputBuffers, "outputBuffers");
    transferList(constantBuffersDesc, "constantBuffersDesc");
    transferList(constantBuffers, "constantBuffers");
}

template <class TransferFunction>
void RayTracingShaderID::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(type, "type");
    transfer.Transfer(name, "name");
}

template <class TransferFunction>
void RayTracingShaderFunctionDesc::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(identifier, "identifier");
    transfer.Transfer(payloadSizeInBytes, "payloadSizeInBytes");
    transfer.Transfer(attributeSizeInBytes, "attributeSizeInBytes");
}

template <class TransferFunction>
void RayTracingShaderReflectionData::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(functions, "functions");
    transfer.Align();
    transfer.Transfer(localResources, "localResources");
    transfer.Transfer(globalResources, "globalResources");
    transfer.Transfer(hasErrors, "hasErrors");
    transfer.Align();
    transfer.Transfer(code, "code", kMetaHidden);
    transfer.Align();
    transfer.Transfer(precompiled, "precompiled", kMetaHidden);
    transfer.Align();
}

template <class TransferFunction>
void RayTracingShaderVariant::Transfer(TransferFunction& transfer)
{
    // The enum travels as a 32-bit integer in a local variable. When reading, the assignment below
    // takes over the new value; when writing, it puts back the same one.
    auto renderer = int32_t(targetRenderer);
    transfer.Transfer(renderer, "targetRenderer");
    targetRenderer = GfxDeviceType(renderer);
    transfer.Transfer(resourceReflectionData, "resourceReflectionData");
    transfer.Align();
}

// The templates are defined in this file alone, so a kind of transfer that other files use on a
// variant must be listed here, or linking fails. The nested structs are instantiated along with
// it.
template void RayTracingShaderVariant::Transfer(StreamedBinaryWrite&);
template void RayTracingShaderVariant::Transfer(StreamedBinaryRead&);
template void RayTracingShaderVariant::Transfer(PPtrRemapTransfer&);
template void RayTracingShaderVariant::Transfer(TypeTreeGenerator&);
template void RayTracingShaderVariant::Transfer(SafeBinaryRead&);
