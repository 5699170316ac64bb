/*
 * Drives the reading of records, arrays and multidimensional arrays from a LoadFormat, while
 * derived classes store the values. ISpecificObjectLoader opens a record and passes its known
 * fields to LoadItem until the end tag; IGenericArrayLoader announces the count through SetSize,
 * then passes elements to LoadElement. IGenericMultiDimArrayLoader joins both: its Record sends
 * one field to Sizes and the other to Elements, which share m_dimensions and m_sizes. The sizes
 * have to come before the elements in the stream, because the element count is checked against
 * their product.
 */
#include "saveload/ObjectLoaders.h"

SaveLoadErr ISpecificObjectLoader::Load(LoadFormat& reader) {
    const SLTag* field;
    if (m_classes) {
        if (SaveLoadErr err = reader.GetClassAndUID(m_classes, &field, nullptr)) return err;
        if (field->id != m_classId) return kSLNotFound;
    } else {
        const IAttributeList* attributes;
        if (SaveLoadErr err = reader.GetAttributes(&attributes)) return err;
    }
    for (;;) {
        SaveLoadErr err = reader.BeginObjectInTable(m_fields, &field);
        // An unknown field doesn't fail the record: the loop goes on with the next one.
        if (err == kSLNotFound) continue;
        if (err) return err;
        if (field->id == kEndTag) return reader.EndObjectBody();
        if ((err = LoadItem(reader, *field))) {
            // The caller gets the error of LoadItem; the result of the skip is dropped.
            reader.SkipObject(*field);
            return err;
        }
        if ((err = reader.EndObject(*field))) return err;
    }
}

SaveLoadErr IGenericArrayLoader::Load(LoadFormat& reader) {
    int32_t count;
    if (SaveLoadErr err = reader.BeginArray(&count)) return err;
    if (count < 0) return kSLWrongContent;
    if (SaveLoadErr err = SetSize(count)) return err;
    const SLTagList tags(kStructureTags);
    for (int32_t index = 0;; index++) {
        const SLTag* tag;
        const IAttributeList* attributes = nullptr;
        if (SaveLoadErr err = reader.BeginObject(tags, &tag, &attributes)) return err;
        if (index >= count || tag->id != kArrayElementTag) return reader.EndArray();
        // An index attribute moves the position, and later elements count on from there: after an
        // element with index 5, the next one is taken as 6 unless it has an index of its own.
        if (attributes) attributes->GetInt(kIndexAttribute, &index);
        if (index < 0 || index >= count) return kSLWrongContent;
        if (SaveLoadErr err = LoadElement(reader, index)) {
            reader.SkipObject(*tag);
            return err;
        }
        if (SaveLoadErr err = reader.EndObject(*tag)) return err;
    }
}

static const SLTag kMultiDimClass[] = {{0, "SL__multiDimArray"}, kEndOfTags};
static const SLTag kMultiDimFields[] = {{0, "multiDimArraySizes"}, {1, "multiDimArrayElems"}, kEndOfTags};

class IGenericMultiDimArrayLoader::Sizes final : public IGenericArrayLoader {
public:
    explicit Sizes(IGenericMultiDimArrayLoader& array) : m_array(array) {}

protected:
    SaveLoadErr SetSize(int32_t count) override {
        // m_sizes has room for kMaxDimensions entries. Negative counts don't get here, as Load
        // refuses them.
        if (count > kMaxDimensions) return kSLWrongContent;
        m_array.m_dimensions = count;
        // A size whose element is absent from the stream stays 0, which makes the product 0.
        for (int32_t i = 0; i < count; i++) m_array.m_sizes[i] = 0;
        return kSLDone;
    }
    SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
        return reader.ReadInt32(&m_array.m_sizes[index]);
    }

private:
    IGenericMultiDimArrayLoader& m_array;
};

class IGenericMultiDimArrayLoader::Elements final : public IGenericArrayLoader {
public:
    explicit Elements(IGenericMultiDimArrayLoader& array) : m_array(array) {}

protected:
    SaveLoadErr SetSize(int32_t count) override {
        // Sizes 3 and 4 allow exactly 12 elements. Without dimensions, also when the elements come
        // before the sizes, the product is 0 and only an empty array passes.
        int32_t product = m_array.m_dimensions ? 1 : 0;
        for (int32_t i = 0; i < m_array.m_dimensions; i++) {
            if (m_array.m_sizes[i] < 0 || __builtin_mul_overflow(product, m_array.m_sizes[i], &product))
                return kSLWrongContent;
        }
        if (count != product) return kSLWrongContent;
        return m_array.AllocateArray(m_array.m_dimensions, m_array.m_sizes, count);
    }
    SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override { return m_array.LoadElement(reader, index); }

private:
    IGenericMultiDimArrayLoader& m_array;
};

class IGenericMultiDimArrayLoader::Record final : public ISpecificObjectLoader {
public:
    explicit Record(IGenericMultiDimArrayLoader& array)
        : ISpecificObjectLoader(kMultiDimClass, 0, kMultiDimFields), m_array(array) {}

protected:
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
        return field.id == 0 ? Sizes(m_array).Load(reader) : Elements(m_array).Load(reader);
    }

private:
    IGenericMultiDimArrayLoader& m_array;
};

SaveLoadErr IGenericMultiDimArrayLoader::Load(LoadFormat& reader) {
    // Sizes from an earlier Load must not count for this one.
    m_dimensions = 0;
    return Record(*this).Load(reader);
}

void IGenericMultiDimArrayLoader::GetIndices(int32_t flatIndex, int32_t* indices) const {
    // The last dimension runs fastest. With sizes {2, 3}, flat index 5 gives 5 % 3 = 2 for the
    // last one, then 5 / 3 = 1 and 1 % 2 = 1 for the first: {1, 2}.
    for (int32_t i = m_dimensions - 1; i >= 0; i--) {
        indices[i] = flatIndex % m_sizes[i];
        flatIndex /= m_sizes[i];
    }
}
