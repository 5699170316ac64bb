// A variant: one value of any type, its type, and named attributes, which are variants themselves. Copies are deep. One
// thread at a time uses a variant. Most operations have a form in the public header that accepts null.
#pragma once
#include <map>
#include <string>

#include "qxrt/Variant.h"
#include "tdcore/IFlexData.h"
#include "tdcore/TDImpPtr.h"

class IQxVariantVisitor {  // an answer of 2 stops the walk; the last answer is the result
public:
    virtual int32_t Visit(const TDImpPtr& type, const void* data) = 0;

protected:
    ~IQxVariantVisitor() = default;
};

class QxVariant final : public IFlexData {
public:
    // Names are bytes, and never empty; the variant owns the values.
    using Attributes = std::map<std::string, QxVariant*>;

    QxVariant();
    QxVariant(const QxVariant& other);  // throws kErrBadArg after a failure
    QxVariant& operator=(const QxVariant&) = delete;
    ~QxVariant() override;
    static QxVariant* Create();  // null when memory runs out

    static bool CheckSane(const QxVariant* variant, bool abortOnFailure);  // reports data without a type
    bool IsEmpty() const;  // true for a void value without attributes

    struct SetOptions {
        bool keepAttributes = false;
        bool skipCheck = false;
        bool swap = false;           // exchanges bytes with the source instead of copying
        uint32_t copyFlags = 0;
        uint64_t context = 0;  // the context for types that belong to one
    };
    // Null data stores the type's default value. After a failure the variant is void.
    MgErr SetContents(void* data, const TDImpPtr& type, const SetOptions& options);
    MgErr SetContents(const void* data, const TDImpPtr& type) { return SetContents(const_cast<void*>(data), type, {}); }
    MgErr SetToVoid();
    // Null data: only asks whether the value can be converted. move: exchanges the bytes if the types match.
    MgErr GetContents(void* data, const TDImpPtr& type, bool skipCheck = false, bool move = false,
                      uint32_t copyFlags = 0) const;
    const TDImpPtr& Type() const { return m_type; }
    void* Data() const { return m_data; }

    MgErr Copy(const QxVariant* source, uint64_t context = 0, uint32_t copyFlags = 0);
    static MgErr CopyInto(const QxVariant* source, QxVariant** holder, uint64_t context = 0, uint32_t copyFlags = 0);
    static QxVariant* MakeCopy(const QxVariant* source, MgErr* error);
    static MgErr SetTypedValueInHolder(const void* data, const TDImpPtr& type, QxVariant** holder,
                                       uint32_t copyFlags = 0, uint64_t context = 0);
    static MgErr GetTypedValue(const QxVariant* variant, void* data, const TDImpPtr& type, uint32_t copyFlags = 0);

    // Attributes.
    MgErr SetAttribute(const std::string& name, const void* data, const TDImpPtr& type, bool* replaced = nullptr);
    MgErr GetAttribute(const std::string& name, void* data, const TDImpPtr& type) const;
    static MgErr SetAttributeInHolder(QxVariant** holder, const std::string& name, const void* data,
                                      const TDImpPtr& type, bool* replaced = nullptr);
    static MgErr GetAttributeFromHolder(QxVariant* const* holder, const std::string& name, void* data,
                                        const TDImpPtr& type);
    bool HasAttribute(const std::string& name) const { return m_attributes.count(name) != 0; }
    TDImpPtr GetAttributeType(const std::string& name) const;  // null for an unknown attribute
    uint32_t GetAttributeCount() const { return static_cast<uint32_t>(m_attributes.size()); }
    MgErr DeleteAttribute(const std::string& name);
    void ClearAttributes() { FreeAttributes(m_attributes); }
    static void FreeAttributes(Attributes& attributes);
    const Attributes& GetAttributes() const { return m_attributes; }
    void SwapAttributes(Attributes& attributes) { m_attributes.swap(attributes); }

    // Comparison, hashing, accounting.
    static int32_t Compare(const QxVariant* a, const QxVariant* b, bool exactTypes, int32_t ordering, int32_t flat);
    static bool IsEqual(const QxVariant* a, const QxVariant* b);  // compares variants in types
    static uint32_t ComputeHash(const QxVariant* variant);
    int32_t Visit(IQxVariantVisitor* visitor) const;
    uint32_t VerifyData() const;
    int64_t ReleaseContents();  // releases the value and all attributes; answers the number of bytes
    void GetCompleteDataSize(uint64_t* blocks, uint64_t* bytes) const;

    // Functions of IFlexData.
    HResult QueryInterface(const InterfaceId& id, void** object) override;
    uint32_t AddRef() override;
    uint32_t Release() override;
    int32_t BeginTransaction() override;
    int32_t EndTransaction() override;
    MgErr SetBool(int32_t value) override;
    MgErr GetBool(int32_t* value) override;
    MgErr SetI32(int32_t value) override;
    MgErr GetI32(int32_t* value) override;
    MgErr SetU32(uint32_t value) override;
    MgErr GetU32(uint32_t* value) override;
    MgErr SetI64(int64_t value) override;
    MgErr GetI64(int64_t* value) override;
    MgErr SetU64(uint64_t value) override;
    MgErr GetU64(uint64_t* value) override;
    MgErr SetDouble(double value) override;
    MgErr GetDouble(double* value) override;
    MgErr SetComplexSingle(float real, float imaginary) override;
    MgErr GetComplexSingle(float* real, float* imaginary) override;
    MgErr SetComplexDouble(double real, double imaginary) override;
    MgErr GetComplexDouble(double* real, double* imaginary) override;
    MgErr SetStringFromBlob(IZDBlob* blob) override;
    MgErr GetStringIntoBlob(IZDBlob* blob) override;
    MgErr ValidateStringAccess1(void*) override { return StringAccess(); }
    MgErr ValidateStringAccess2(void*) override { return StringAccess(); }
    MgErr ValidateStringAccess3(void*) override { return StringAccess(); }
    MgErr ValidateStringAccess4(void*) override { return StringAccess(); }
    MgErr AssignFrom(IFlexData* other) override;
    MgErr AssignTo(IFlexData* other) override;
    HResult ReadFlexData(IZDBlob* blob) override;
    HResult WriteFlexData(IZDBlob* blob) override;
    int32_t ReservedQueryA() override { return 1; }
    int32_t ReservedQueryB() override { return 1; }
    int32_t ReservedQueryC() override { return 1; }
    uint32_t GetFlexTypeCode() override;
    int32_t ReservedQueryD() override { return 1; }
    int32_t ArrayQueryA() override { return 1; }
    int32_t ArrayQueryB() override { return 1; }
    int32_t ArrayQueryC() override { return 1; }
    int32_t GetArrayRank() override;
    int64_t GetArrayElementCount() override;
    int32_t GetArrayDimSize(int32_t dimension) override;
    int32_t ReservedQueryE() override { return 1; }
    int32_t ReservedQueryF() override { return 1; }
    HResult ReservedFailure() override { return kHResultFail; }
    int32_t ReservedQueryG() override { return 1; }
    int32_t ReservedZeroA() override { return 0; }
    int32_t ReservedZeroB() override { return 0; }
    HResult ReservedObjectA(void* argument, void** object) override;
    HResult ReservedObjectB(void* argument, void** object) override;
    HResult ReservedObjectC(void** object) override;
    MgErr GetPath(Path* path) override;
    MgErr GetBoolByte(uint8_t* value) override;
    HResult NotImplementedA() override { return kHResultNotImplemented; }
    HResult NotImplementedB() override { return kHResultNotImplemented; }
    HResult NotImplementedC() override { return kHResultNotImplemented; }
    HResult NotImplementedD() override { return kHResultNotImplemented; }

private:
    MgErr StringAccess() const;
    MgErr SetNumber(const TDImpPtr& type, const void* value);
    MgErr GetNumber(const TDImpPtr& type, void* value) const;
    // The inner variant, when the value is a variant.
    QxVariant** Nested() const { return static_cast<QxVariant**>(m_data); }
    void FreeData();
    int64_t ReleaseNested();
    bool Postpone();  // true: the stack is too short to release the contents now
    MgErr SetPlain(const void* data, const TDImpPtr& type);

    uint32_t m_plainSize = 0;  // the size of a value that can be copied as bytes; 0: the type decides
    void* m_data = nullptr;  // a pointer block with the value; null for a type without data
    Attributes m_attributes;
    uint32_t m_refCount = 1;  // counts references to the interface; not atomic
    int32_t m_transactionDepth = 0;
    TDImpPtr m_type;
};

// These take values of the variant type: null is an empty variant.
inline int32_t CompareVariants(const QxVariant* a, const QxVariant* b, int32_t ordering, int32_t flat) {
    return QxVariant::Compare(a, b, false, ordering, flat);
}

// Read and write the saved form, see QxVariantFlatten.cpp. The header is the version of the data, or in old data their
// size.
size_t QxVariantFlattenInternal(const QxVariant* variant, QXDataWriter& writer);
size_t QxVariantFlattenedSizeInWriter(const QxVariant* variant, QXDataWriter& writer);
size_t QxVariantFlattenedSize(const QxVariant* variant, uint32_t version);
int64_t QxVariantFootprintSize(const QxVariant* variant);  // the size that is reported for releasing and shrinking
MgErr QxVariantReadFlattened(QXDataReader& reader, QxVariant** slot);  // slot null: skips the variant
