/*
 * Renders two sections of a page that displays the kit's components: one for lists, rows and
 * people, one for empty screens, pages and cards. Each exported object carries an id, a title and
 * a Content component, and Content returns groups of Examples holding components with fixed props.
 * Neither section keeps state, and the click handlers given here are empty, so what is drawn
 * depends only on the literals in the markup. Stage gives a sample a box of fixed size, and Forced
 * names the hover or focus state a row is to be drawn in.
 */
import {
  ActionRow,
  Button,
  ButtonRow,
  Card,
  CodeLine,
  Divider,
  EmptyScreenCard,
  EmptyScreenIcon,
  EmptyScreenWrapper,
  EmptySearchScreen,
  EntityItem,
  FiltersButton,
  getLettersForAvatar,
  getUserColor,
  HostsIcon,
  Item,
  ItemLayout,
  ItemMenu,
  List,
  Margin,
  PageWrapper,
  PickerItem,
  PresenceEffectIcon,
  PresenceEffectIconAction,
  PresenceEffectIconWithEmail,
  Row,
  RowButton,
  ScrollableList,
  ScrollableListItem,
  TimeIcon,
  Typography,
  VellmarEntityIcon,
} from "../../index.ts";
import { Examples, Forced, longText, type SectionContent, Stage } from "../section.tsx";

/**
 * Two rows share this one element: the hovered card of the grid and the hovered item of the
 * picking list. That works because a React element is only an immutable description, so each place
 * mounts its own instance with its own state. Both handlers are empty, since they are there to
 * give the menu something to call.
 */
const rowMenu = <ItemMenu onEdit={() => {}} onMenu={() => {}} />;

/**
 * The rows vary which texts they get: both, a title alone, a subtitle alone, and longText in both
 * places. A change to the row layout should be checked against all four, because a missing line
 * and an overlong one strain it in different ways.
 */
export const lists: SectionContent = {
  id: "lists",
  title: "Lists and their rows",
  // In the mapped lists the name, size or email is also the React key, so a new entry must differ
  // from its siblings. The first-row flag comes from the index: "YubiKey 5C" has index 0 and gets
  // true, the other four get false. The avatars pass the length of the size name as second
  // argument of getUserColor, so "medium" passes 6, while "small" and "large" both pass 5; the
  // email list passes 0 and 1. Without "as const" the sizes would widen to string and lose the
  // literal types.
  Content: () => (
    <>
      <Examples title="Records in a grid" top>
        <Stage width={840} height={190}>
          <div style={{ display: "grid", gap: 12, gridTemplateColumns: "1fr 1fr 1fr", padding: 15 }}>
            <EntityItem>
              <ItemLayout icon={<VellmarEntityIcon icon="ubuntu" />} title="web-1" subtitle="ssh, deploy" />
            </EntityItem>
            <Forced state="hover">
              <EntityItem>
                <ItemLayout
                  icon={<VellmarEntityIcon icon="debian" />}
                  title="Hovered"
                  subtitle="ssh, root"
                  endAdornment={rowMenu}
                />
              </EntityItem>
            </Forced>
            <EntityItem selected>
              <ItemLayout icon={<VellmarEntityIcon icon="group" />} title="Selected" subtitle="12 hosts" />
            </EntityItem>
            <EntityItem programmaticHover>
              <ItemLayout icon={<VellmarEntityIcon icon="group" />} title="Something held over it" />
            </EntityItem>
            <EntityItem>
              <ItemLayout
                icon={<VellmarEntityIcon icon="group" />}
                subtitle="Only a subtitle"
                endAdornment={<ItemMenu displayError />}
              />
            </EntityItem>
            <EntityItem>
              <ItemLayout icon={<VellmarEntityIcon />} title={longText} subtitle={longText} />
            </EntityItem>
          </div>
        </Stage>
      </Examples>
      <Examples title="Picked from" top>
        <div style={{ width: 290 }}>
          <List>
            <Item icon="identity" title="deploy" subtitle="Password" onClick={() => {}} />
            <Forced state="hover">
              <Item icon="key" title="Hovered" subtitle="Type ED25519" onClick={() => {}}>
                {rowMenu}
              </Item>
            </Forced>
            <Forced state="focus">
              <Item icon="sep_key" title="Focused" subtitle="ECDSA" onClick={() => {}} />
            </Forced>
            <Item icon="key" subtitle="Only a subtitle" />
            <Item icon="key" title={longText} subtitle={longText} />
          </List>
        </div>
        <div style={{ width: 290 }}>
          <PickerItem hostchain icon="centos" title="In a host chain" subtitle="bastion" />
          <PickerItem disableIcons title="Without an icon" />
          <PickerItem disablePaddings disableHover icon="host" title="Without spacing" />
        </div>
        <div style={{ width: 200, height: 170, display: "flex" }}>
          <ScrollableList>
            {["YubiKey 5C", "Laptop", "Phone", "Spare key", "Office"].map((name, index) => (
              <ScrollableListItem key={name} isFirstItem={index === 0}>
                <Typography>{name}</Typography>
              </ScrollableListItem>
            ))}
          </ScrollableList>
        </div>
      </Examples>
      <Examples title="People">
        {(["extraSmall", "small", "medium", "large", "extraLarge", "fontAdaptive"] as const).map((size) => (
          <PresenceEffectIcon
            key={size}
            size={size}
            letter={getLettersForAvatar({ email: "", fullName: "Ada Lovelace" })}
            color={getUserColor("ada@example.com", size.length)}
            isActive={size === "small" || size === "large"}
          />
        ))}
        <div style={{ display: "flex" }}>
          {["ada.lovelace@example.com", "grace@example.com"].map((email, id) => (
            <PresenceEffectIconWithEmail key={email} email={email} color={getUserColor(email, id)} />
          ))}
          <PresenceEffectIconAction teamMembersCount={12} />
          <PresenceEffectIconAction isPlusIcon />
        </div>
      </Examples>
      <Examples title="Rows of a narrow list, with actions" top>
        <Stage width={320} height={160}>
          <ActionRow actions={<RowButton>Run</RowButton>}>
            <CodeLine>{longText}</CodeLine>
          </ActionRow>
          <ActionRow actions={<RowButton>Run</RowButton>} expandedText="df -h | sort -k5" />
        </Stage>
      </Examples>
    </>
  ),
};

/**
 * Cards are shown in pairs of equal stages, 410 wide, so that neighbours can be compared directly:
 * 430 high for the full empty screens, 230 for the compact card and the dark page. Content taller
 * than its stage needs a new height here, as the numbers are not derived from the content.
 */
export const emptyScreens: SectionContent = {
  id: "empty-screens",
  title: "Empty screens, pages and rows",
  // The first card fills the icon, title suffix, text and both buttons, while the compact one
  // leaves out the icon, the suffix and the primary button, so between them they show the card
  // with and without its optional parts. The buttons have no click handler. PageWrapper gets its
  // dark prop as a constant, independent of any theme state, and the divider, filter row and
  // button card are nested in it to be seen on that background.
  Content: () => (
    <>
      <Examples title="Where a list is empty" top>
        <Stage width={410} height={430}>
          <EmptyScreenWrapper>
            <EmptyScreenCard
              icon={
                <EmptyScreenIcon>
                  <HostsIcon />
                </EmptyScreenIcon>
              }
              title="Create host"
              titleSuffix={<TimeIcon width={14} height={14} />}
              text="Save your connection details as hosts to connect in one click."
              primaryButton={<Button color="accent">New host</Button>}
              secondaryButton={<Button variant="ghost">Import</Button>}
            />
          </EmptyScreenWrapper>
        </Stage>
        <Stage width={410} height={430}>
          <EmptySearchScreen />
        </Stage>
      </Examples>
      <Examples title="A compact card, and a page that is always dark" top>
        <Stage width={410} height={230}>
          <EmptyScreenWrapper>
            <EmptyScreenCard
              isCompactView
              title="No snippets"
              text="Compact"
              secondaryButton={<Button>New</Button>}
            />
          </EmptyScreenWrapper>
        </Stage>
        <Stage width={410} height={230}>
          <PageWrapper dark>
            <Margin top={20} left={20} right={20}>
              <Typography variant="h3" color="main">
                Always dark
              </Typography>
              <Divider />
              <Row>
                <FiltersButton icon={<TimeIcon width={14} height={14} />}>All vaults</FiltersButton>
              </Row>
              <Card>
                <ButtonRow alignRight margin="lg">
                  <Button variant="ghost">Cancel</Button>
                  <Button color="accent">Save</Button>
                </ButtonRow>
              </Card>
            </Margin>
          </PageWrapper>
        </Stage>
      </Examples>
    </>
  ),
};
