/*
 * Keeps three retired classes loadable and logs an error for each of their objects. Every Transfer
 * passes straight on to the base class and names no field of its own, so an object is read as its
 * base class would be. AwakeFromLoad then makes the report.
 */
#include "Modules/Substance/RemovedSubstances.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(ProceduralMaterial, "Substance")
REGISTER_NATIVE_CLASS(ProceduralTexture, "Substance")
REGISTER_NATIVE_CLASS(SubstanceArchive, "Substance")

template <class TransferFunction>
void SubstanceArchive::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(SubstanceArchive)

template <class TransferFunction>
void ProceduralMaterial::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(ProceduralMaterial)

template <class TransferFunction>
void ProceduralTexture::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(ProceduralTexture)

static void ReportRemoval()
{
    // Not limited to once: a file with an archive, a material and a texture logs this three times.
    LogError("Built-in support for Substance Designer materials has been removed from Quarn. To continue using "
             "Substance Designer materials, you will need to install Allegorithmic's external importer from the "
             "Kestrova.");
}

void SubstanceArchive::AwakeFromLoad(AwakeFromLoadMode mode)
{
    ReportRemoval();
}

void ProceduralMaterial::AwakeFromLoad(AwakeFromLoadMode mode)
{
    // The material goes through its base class's step because it stays usable, with its shader and
    // properties. The other two classes only report.
    Super::AwakeFromLoad(mode);
    ReportRemoval();
}

void ProceduralTexture::AwakeFromLoad(AwakeFromLoadMode mode)
{
    ReportRemoval();
}

void RegisterModule_Substance()
{
    // No callbacks are set, as these classes have no script calls to bind.
    static Module module;
    ModuleCallbacks::Get().AddModule(module);
}
