/*
 * Stores the names, tags, flags, submenus and attached data of menu items, and turns names with
 * mnemonic marks into the text that is shown. Seldom needed fields live in a block that setters
 * allocate on demand; until then getters read one shared empty block. Rows of lists pass a new
 * name or tag through their own overrides, which pick out the mnemonic and recognize separators
 * before the base class stores the text. Submenus are held through links that are threaded into a
 * list in the target menu.
 */
#include "menus/MenuItems.h"

#include <algorithm>
#include <cstring>

#include "QXManager/Fonts.h"
#include "menus/MenusPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Strings.h"

// All links to a menu form a list, so that they can be reset when it is deleted.
void MenuLink::Set(BaseMenu* menu) const {
    if (menu == m_menu) return;
    // m_place is the address of the pointer that leads to this link, either the menu's list head
    // or the previous link's m_next. So unlinking needs no search and no special case for the
    // first link.
    if (m_menu) {
        *m_place = m_next;
        if (m_next) m_next->m_place = m_place;
    }
    m_menu = menu;
    if (!menu) return;
    m_next = menu->m_links;
    m_place = &menu->m_links;
    if (m_next) m_next->m_place = &m_next;
    menu->m_links = this;
}

// Stands in for the extras of items that have none, so getters needn't test for null. Setters go
// through MakeMore() and don't write here.
const BaseMenuItem::Extras BaseMenuItem::kNoExtras;

BaseMenuItem::BaseMenuItem(ConstPStr name, uint64_t itemID) : m_itemID(itemID) {
    Assign(name, &m_name);
}
// The copy keeps m_menu and the group offset although no menu has it in its list yet.
BaseMenuItem::BaseMenuItem(const BaseMenuItem& other)
    : m_menu(other.m_menu),
      m_itemID(other.m_itemID),
      m_name(other.m_name),
      m_flags(other.m_flags),
      m_mark(other.m_mark),
      m_menuID(other.m_menuID),
      m_groupOffset(other.m_groupOffset) {
    if (other.m_extras) m_extras = std::make_unique<Extras>(*other.m_extras);
    if (const ConstPStr tag = other.GetTag()) {  // a tag inherited from the group becomes the item's own
        Assign(tag, &MakeMore().tag);
        m_extras->tagHash = other.GetTagHash();
    }
    const Extras& more = other.More();
    // The block was copied with the plain user data value, and the callback now replaces that
    // value with a duplicate. Otherwise both items would free the same data. Without a callback
    // they share the value.
    if (more.userData && more.userDataProc) more.userDataProc(0, more.userData, &m_extras->userData);
}
BaseMenuItem::~BaseMenuItem() {
    // Lets the callback free the user data; an item without extras returns at once.
    SetUserData(0, nullptr);
}

// Copies the length byte together with the text, so an empty string is stored as one byte and
// differs from no text at all. Null leaves the old value in place.
void BaseMenuItem::Assign(ConstPStr text, Text* out) {
    if (text) out->assign(reinterpret_cast<const char*>(text), text[0] + size_t{1});
}

// The item whose tag counts: the item itself, or the first one of its group.
const BaseMenuItem* BaseMenuItem::TagOwner() const {
    if (m_groupOffset >= 0 || !m_menu || !More().tag.empty()) return this;
    const BaseMenuItem* const head = m_menu->At(MenuFindItemPos(m_menu, this) + m_groupOffset);
    // The first item holds the size of its group, so a member two places behind it belongs only if
    // that size is at least 3.
    return head && head->m_groupOffset > -m_groupOffset ? head : this;  // otherwise the group's first item is missing
}
ConstPStr BaseMenuItem::GetTag() const {
    return AsPStr(TagOwner()->More().tag);
}
uint32_t BaseMenuItem::GetTagHash() const {
    return TagOwner()->More().tagHash;
}

void BaseMenuItem::SetName(ConstPStr name, int32_t) {
    if (!name) DbgMsg(kDWarn) << "Bad item name";
    Assign(name, &m_name);
}
void BaseMenuItem::SetTag(ConstPStr tag) {
    // A null tag changes nothing, while an empty one is stored with hash 0 and keeps a group
    // member from inheriting.
    if (!tag) return;
    Assign(tag, &MakeMore().tag);
    m_extras->tagHash = tag[0] ? PStrHash(tag, 1) : 0;
}

bool BaseMenuItem::IsRarelyUsed() const {
    return GetFlag(kItemRarelyUsed) && MenusAbbreviated();
}
bool BaseMenuItem::IsSelectable() const {
    const BaseMenu* const submenu = GetSubMenu();
    return IsEnabled() && !gMenuManager.inactive && (!submenu || submenu->Count());
}

// Whether "sought" can be reached from the menu through submenus.
static bool LeadsTo(const BaseMenu* menu, const BaseMenu* sought, int32_t depth) {
    constexpr int32_t kDeepest = 64;
    // Nesting deeper than the limit counts as a cycle, which also ends the recursion if the menus
    // already form a loop.
    if (menu == sought || depth > kDeepest) return true;
    return std::any_of(menu->items.begin(), menu->items.end(), [&](const auto& item) {
        return item && item->GetSubMenu() && LeadsTo(item->GetSubMenu(), sought, depth + 1);
    });
}
void BaseMenuItem::SetSubMenu(BaseMenu* submenu) {
    // The check starts from the item's own menu, so an item that isn't in a menu yet takes any
    // submenu.
    if (submenu && m_menu && LeadsTo(submenu, m_menu, 0)) {
        DbgMsg(kDWarn) << "A menu cannot open from itself.";
        return;
    }
    if (submenu || m_extras) MakeMore().submenu = submenu;
}
BaseMenu* BaseMenuItem::DetachSubMenu(const BaseMenu* menu) {
    // A match with a menu that isn't null implies that m_extras exists, since the shared empty
    // block has null links.
    if (menu && GetLinkMenu() == menu) m_extras->linkMenu = nullptr;
    if (menu && GetSubMenu() == menu) m_extras->submenu = nullptr;
    return GetSubMenu();
}

void BaseMenuItem::SetUserData(uint64_t data, MenuUserDataProc procedure) {
    if (!m_extras && !data) return;
    Extras& more = MakeMore();
    // The old data are freed with the old callback, before both are replaced.
    if (more.userData && more.userDataProc) more.userDataProc(1, more.userData, nullptr);
    more.userData = data;
    more.userDataProc = procedure;
}
void BaseMenuItem::SetData(const void* data, size_t size, uint32_t type) {
    // The caller's size is ignored for this type, so the data must hold a whole MenuShortcut.
    if (type == FourCC("MKey")) size = sizeof(MenuShortcut);
    if (!data) size = 0;
    if (!m_extras && !size) return;
    MakeMore().data.assign(static_cast<const char*>(data), size);
    m_extras->dataType = size ? type : 0;
}

// Leaves the item ID, tag, submenu and user data alone. If the other item has no extras, the
// shared empty block supplies a blank shortcut and command 0, which clear the ones here.
void BaseMenuItem::CopyAttributes(const BaseMenuItem& other) {
    m_menuID = other.m_menuID;
    m_flags = other.m_flags;
    m_mark = other.m_mark;
    if (!m_extras && !other.m_extras) return;
    MakeMore().shortcut = *other.GetShortcut();
    m_extras->command = other.GetCommand();
}
static bool AreEqual(ConstPStr a, ConstPStr b) {
    // Two missing texts are equal, but a missing one differs from an empty one.
    return a && b ? !PStrCmp(a, b) : a == b;
}
bool BaseMenuItem::Matches(const BaseMenuItem* other, MatchBy by) const {
    return other && (!by.id || m_itemID == other->m_itemID) && (!by.submenu || GetSubMenu() == other->GetSubMenu()) &&
           (!by.name || AreEqual(GetName(), other->GetName())) && (!by.tag || AreEqual(GetTag(), other->GetTag()));
}

// Writes the shown text to out, which needs room for 256 bytes, and returns the mnemonic's byte
// position from 1, or 0. "Save _As" gives "Save As" and 6; "Open@O..." gives "Open(O)..." and 6,
// or "Open..." and 0 when mnemonics aren't shown. Only the first mark counts; later ones stay in
// the text.
int32_t MenuItemDisplayName(ConstPStr name, PStr out, bool showMnemonic, int32_t font) {
    const int32_t length = name[0];
    int32_t taken = 0, mnemonic = 0;
    const auto copy = [&](int32_t from, int32_t count) {
        // The added parentheses can make the text longer than the name, so the end is cut at the
        // 255 bytes that a length byte can express.
        count = std::min(count, 255 - taken);
        memmove(out + 1 + taken, name + 1 + from, static_cast<size_t>(count));
        taken += count;
    };
    const auto hasMark = [&] { return memchr(name + 1, '_', name[0]) || memchr(name + 1, '@', name[0]); };
    // Two leading underscores switch marks off: "__A_B" is shown as "A_B".
    if (length > 1 && name[1] == '_' && name[2] == '_') {
        copy(2, length - 2);
    } else if (!hasMark()) {
        copy(0, length);
    } else {
        int32_t at = 0;
        // Takes whole characters: a byte within one isn't a mark.
        while (at < length && name[1 + at] != '_' && name[1 + at] != '@') {
            // The clamp makes each step advance by at least one byte and stay inside the name,
            // whatever offset comes back.
            const int32_t next = std::clamp(TCharToByteOffset(name + 1, length, at, font), at + 1, length);
            copy(at, next - at);
            at = next;
        }
        if (at < length && name[1 + at] == '_') {
            if (showMnemonic && at + 1 < length) mnemonic = taken + 1;
            copy(at + 1, length - at - 1);
        } else if (at + 1 < length) {
            const int32_t next = std::clamp(TCharToByteOffset(name + 1, length, at + 1, font), at + 2, length);
            const int32_t size = next - at - 1;
            // The character is added only if both parentheses fit as well; otherwise the item gets
            // no mnemonic.
            if (showMnemonic && taken + size + 2 <= 255) {
                out[1 + taken++] = '(';
                mnemonic = taken + 1;
                copy(at + 1, size);
                out[1 + taken++] = ')';
            }
            copy(next, length - next);
        }
    }
    out[0] = static_cast<uint8_t>(taken);
    return mnemonic;
}

// Rows of lists. MenuRows.cpp draws them.

static const ConstPStr kSeparatorTag = reinterpret_cast<ConstPStr>("\15APP_SEPARATOR");

ListMenuItem::ListMenuItem(ConstPStr name, uint64_t itemID, ConstPStr tag, const void* data, size_t dataSize,
                           uint32_t dataType, bool checked)
    : BaseMenuItem(nullptr, itemID) {
    if (data) SetData(data, dataSize, dataType);
    if (name) ListMenuItem::SetName(name, kNameHasMarks);
    if (tag) ListMenuItem::SetTag(tag);
    // Comes last because a name or tag may have made the item a separator, which can't be checked.
    ListMenuItem::SetChecked(checked);
}

// With kNameHasMarks the marks in the name are interpreted; otherwise the name is taken literally
// and the number is the mnemonic's position. A position outside the text means no mnemonic.
void ListMenuItem::SetName(ConstPStr name, int32_t mnemonic) {
    m_mnemonicPos = 0;
    m_mnemonicChar = 0;
    m_widthFont = -1;
    if (!name) return BaseMenuItem::SetName(nullptr);
    uint8_t shown[256];
    const int32_t font = GetMenu() ? GetMenu()->font : gStandardFonts.system;
    if (mnemonic == kNameHasMarks)
        mnemonic = MenuItemDisplayName(name, shown, true, font);
    else
        PStrCpy(shown, name);
    if (mnemonic > 0 && mnemonic <= shown[0]) {
        m_mnemonicPos = mnemonic;
        m_mnemonicChar = ShortcutCharacter({shown + mnemonic, shown + shown[0] + 1});
    }
    // Tests the text without its marks, so "_-" makes a separator too.
    if (shown[0] == 1 && shown[1] == '-') return SetSeparator(true);
    BaseMenuItem::SetName(shown);
}
void ListMenuItem::SetTag(ConstPStr tag) {
    if (tag && PStrEqual(tag, kSeparatorTag)) return SetSeparator(true);
    BaseMenuItem::SetTag(tag);
}
void ListMenuItem::SetChecked(bool on) {
    if (IsSeparator()) return;
    SetFlag(kItemChecked, on);
    if (!on) SetMark(0);
}
void ListMenuItem::SetSeparator(bool on) {
    SetFlag(kItemSeparator, on);
    if (!on) return;
    // Calls the base class directly, since this class's SetName and SetTag would answer these
    // values by calling SetSeparator again, without end.
    BaseMenuItem::SetName(reinterpret_cast<ConstPStr>("\1-"));
    BaseMenuItem::SetTag(kSeparatorTag);
    SetEnabled(false);
}
void ListMenuItem::CopyAttributes(const BaseMenuItem& other) {
    BaseMenuItem::CopyAttributes(other);
    const auto* const row = dynamic_cast<const ListMenuItem*>(&other);
    if (!row) return;
    // The other row's name has already lost its marks; the override would interpret any remaining
    // underscore as a new one.
    if (row->GetName()) BaseMenuItem::SetName(row->GetName());
    m_mnemonicPos = row->m_mnemonicPos;
    m_mnemonicChar = row->m_mnemonicChar;
    m_listValue = row->m_listValue;
    m_widthFont = -1;
}

int32_t ListMenuItem::TextWidth(int32_t font) const {
    // Only the width for the latest font is kept. Code that changes the name must set m_widthFont
    // to -1, or the old width is returned.
    if (m_widthFont == font) return m_width;
    Point32 size = {};
    if (const ConstPStr name = GetName()) TMeasureText(name + 1, name[0], font, &size);
    m_widthFont = font;
    return m_width = size.h;
}
int32_t ListMenuItem::GetHeight() const {
    const auto* const menu = static_cast<const ListMenu*>(GetMenu());  // other menus don't accept such items
    if (!menu) return 0;
    constexpr int32_t kLeast = 5;
    // A separator takes a third of the font height, but at least 5, plus both margins: height 18
    // gives 6, and 12 gives 5 instead of 4.
    return IsSeparator() ? std::max(menu->fontHeight / 3, kLeast) + 2 * kMenuMargin : menu->GetRowHeight();
}

ListMenuItem* AsListMenuItem(BaseMenuItem* item) {
    auto* const row = dynamic_cast<ListMenuItem*>(item);
    // Null passes through without a warning.
    if (item && !row) DbgMsg(kDWarn) << "Invalid menu item cast!";
    return row;
}

MgErr NewListMenuItem(BaseMenuItem** out, ConstPStr name, uint64_t itemID, ConstPStr tag, const void* data,
                      size_t dataSize, uint32_t dataType, bool checked) {
    if (!out) return kErrBadArg;
    *out = nullptr;
    // The result is assigned only after construction succeeds, so *out stays null if the
    // constructor throws.
    return TryMgErr([&] { *out = new ListMenuItem(name, itemID, tag, data, dataSize, dataType, checked); });
}
