/*
 * Connects the script classes in the networking namespace to the native download, upload and
 * certificate handlers. Each Bind function registers full script method names with either a
 * function of this file, a handler's own Create, or a small lambda that forwards to the handler.
 * The Create functions here hand a new handler to the script with its first reference, and the
 * script's Release call gives that reference back. Where a path can't be opened or a handler is
 * already gone, the exception is set and null is returned.
 */
#include "Modules/WebRequest/CertificateHandler.h"
#include "Modules/WebRequest/Handlers/DownloadHandlerFile.h"
#include "Modules/WebRequest/Handlers/DownloadHandlerScript.h"
#include "Modules/WebRequest/Handlers/UploadHandlerFile.h"
#include "Modules/WebRequest/WebRequestCalls.h"
#include "Runtime/Export/InternalCalls.h"

#define NETWORKING "QuarnEngine.Networking."

static const uint8_t* GetByteArray(Held<DownloadHandler> self, int32_t& length, ScriptingExceptionPtr* exception)
{
    // This takes a Held, which can be empty, so the test must come before the first use of self.
    if (!self)
    {
        *exception = CreateNullReferenceExceptionFormat("DownloadHandler has already been destroyed");
        return nullptr;
    }
    length = int32_t(self->GetDataLength());
    // An empty download gives null with a length of 0, and GetData isn't asked for it.
    return length > 0 ? self->GetData() : nullptr;
}

static DownloadHandlerBuffer* CreateDownloadBuffer(ScriptingObjectPtr object)
{
    auto* const handler = NewWithLabel<DownloadHandlerBuffer>(kMemWebRequest, kMemWebRequest);
    handler->BindScriptingObject(object);
    return handler;
}

static DownloadHandlerFile* CreateDownloadFile(ScriptingObjectPtr object, core::string_ref path, bool append,
                                               ScriptingExceptionPtr* exception)
{
    auto* const handler = NewWithLabel<DownloadHandlerFile>(kMemWebRequest, kMemWebRequest);
    // The file is opened before the script object is bound, so a handler without a file never gets
    // bound. Release then drops the only reference.
    if (!handler->Open(path, append))
    {
        handler->Release();
        *exception = CreateArgumentException("Failed to create file %s", core::string(path).c_str());
        return nullptr;
    }
    handler->BindScriptingObject(object);
    return handler;
}

void BindDownloadHandlers()
{
    using Handler = NativeReceiver<DownloadHandler>;
    using FileHandler = NativeReceiver<DownloadHandlerFile>;

    BindInternalCall(NETWORKING "DownloadHandler::Release", [](Handler self) { self->Release(); });
    BindInternalCall(NETWORKING "DownloadHandler::IsDone", [](Handler self) { return self->IsDone(); });
    BindInternalCall(NETWORKING "DownloadHandler::GetErrorMsg", [](Handler self) { return self->GetErrorMessage(); });
    BindInternalCall(NETWORKING "DownloadHandler::GetContentType", [](Handler self) { return self->GetContentType(); });
    BindInternalCall<&GetByteArray>(NETWORKING "DownloadHandler::InternalGetByteArray");

    BindInternalCall<&CreateDownloadBuffer>(NETWORKING "DownloadHandlerBuffer::Create");
    // Both script methods end in the same Create. A null array stands for a script that brought
    // none.
    BindInternalCall(NETWORKING "DownloadHandlerScript::Create",
                     [](ScriptingObjectPtr object) { return DownloadHandlerScript::Create(object, nullptr); });
    BindInternalCall<&DownloadHandlerScript::Create>(NETWORKING "DownloadHandlerScript::CreatePreallocated");

    BindInternalCall<&CreateDownloadFile>(NETWORKING "DownloadHandlerFile::Create");
    BindInternalCall(NETWORKING "DownloadHandlerFile::get_removeFileOnAbort",
                     [](FileHandler self) { return self->RemovesFileOnAbort(); });
    BindInternalCall(NETWORKING "DownloadHandlerFile::set_removeFileOnAbort",
                     [](FileHandler self, bool remove) { self->SetRemovesFileOnAbort(remove); });
}

static void ReleaseUpload(NativeReceiver<UploadHandler> self)
{
    // The script's own reference is one of the count. With a count of 2, a request may still read
    // the bytes after the script has let go of them, so they are copied first. With a count of 1,
    // the handler ends with Release and a copy would be wasted.
    if (self->GetRefCount() > 1) // a request may go on
        self->KeepData();
    self->Release();
}

static UploadHandlerRaw* CreateUpload(ScriptingObjectPtr, const uint8_t* data, int32_t length)
{
    // A negative length becomes 0: without the max, -1 would turn into a huge size_t. The span
    // only points at the script's bytes, which is why ReleaseUpload may have to ask for a copy.
    return NewWithLabel<UploadHandlerRaw>(kMemWebRequest, kMemWebRequest, std::span(data, size_t(std::max(length, 0))));
}

static UploadHandlerFile* CreateUploadFile(ScriptingObjectPtr, core::string_ref path, ScriptingExceptionPtr* exception)
{
    auto* const handler = NewWithLabel<UploadHandlerFile>(kMemWebRequest, kMemWebRequest);
    if (handler->Open(path))
        return handler;
    // Nobody else has seen this handler, so Release ends it here.
    handler->Release();
    *exception = CreateArgumentException("Failed to open file %s", core::string(path).c_str());
    return nullptr;
}

void BindUploadHandlers()
{
    using Handler = NativeReceiver<UploadHandler>;

    BindInternalCall<&ReleaseUpload>(NETWORKING "UploadHandler::Release");
    BindInternalCall(NETWORKING "UploadHandler::InternalGetContentType",
                     [](Handler self) { return core::string_ref(self->contentType); });
    BindInternalCall(NETWORKING "UploadHandler::InternalSetContentType",
                     [](Handler self, core::string_ref type) { self->contentType = type; });
    BindInternalCall(NETWORKING "UploadHandler::InternalGetProgress", [](Handler self) { return self->GetProgress(); });

    // Nothing asks these for their script object.
    BindInternalCall<&CreateUpload>(NETWORKING "UploadHandlerRaw::Create");
    BindInternalCall<&CreateUploadFile>(NETWORKING "UploadHandlerFile::Create");
}

void BindCertificateHandlers()
{
    BindInternalCall<&CertificateHandler::Create>(NETWORKING "CertificateHandler::Create");
    BindInternalCall(NETWORKING "CertificateHandler::Release",
                     [](NativeReceiver<CertificateHandler> self) { self->Release(); });
}
